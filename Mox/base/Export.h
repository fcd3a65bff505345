#pragma once

/// Marks what libmox offers to its users; everything else stays inside.
#define MOX_API __attribute__((visibility("default")))
