#pragma once

/// Marks what libstp offers to its users; everything else stays inside.
#define STP_API __attribute__((visibility("default")))
