#pragma once

#include <malloc.h>

#include <cstddef>
#include <cstdint>

#ifdef __SANITIZE_ADDRESS__
extern "C" std::size_t __sanitizer_get_current_allocated_bytes();
#endif

namespace test {

/// The bytes that are allocated and not freed. The address sanitizer has an allocator of its own.
inline std::int64_t liveHeap() {
#ifdef __SANITIZE_ADDRESS__
  return static_cast<std::int64_t>(__sanitizer_get_current_allocated_bytes());
#else
  auto const heap = mallinfo2();
  return static_cast<std::int64_t>(heap.uordblks + heap.hblkhd);
#endif
}

}  // namespace test
