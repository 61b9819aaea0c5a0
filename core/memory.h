// For every room: all memory of the library comes from here.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <utility>

namespace rud {

// A block of at least size bytes whose address is a multiple of alignment (a power of two), or
// null. Size 0 gives a valid block.
void* rud_serv_allocate(std::size_t size, std::size_t alignment);
void rud_serv_deallocate(void* block);

// Copies count bytes; 0 on success. Nothing is copied when they don't fit into dstSize.
int rud_serv_memcpy_s(void* dst, std::size_t dstSize, const void* src, std::size_t count);

constexpr std::size_t kBlockAlignment = 128;

// An array that is freed by scope. Elements start without a value, unless taken with takeZeroed.
template <class T>
class Block {
  static_assert(std::is_trivially_copyable_v<T> && alignof(T) <= kBlockAlignment);

 public:
  Block() = default;
  Block(Block&& other) noexcept : data_(std::exchange(other.data_, nullptr)) {}
  Block& operator=(Block&& other) noexcept {
    std::swap(data_, other.data_);
    return *this;
  }
  ~Block() {
    if (data_) rud_serv_deallocate(data_);
  }

  // Room for the product of the factors: take(variables, variables + 1). Empty when memory is
  // short, a factor is negative or the size doesn't fit the address space.
  template <std::integral... Factors>
  static Block take(Factors... factors) {
    std::size_t bytes = sizeof(T);
    // The builtin works on the exact product, whatever the types: a negative factor doesn't fit.
    const bool fits = (!__builtin_mul_overflow(bytes, factors, &bytes) && ...);
    Block block;
    if (fits && bytes <= PTRDIFF_MAX) {
      block.data_ = static_cast<T*>(rud_serv_allocate(bytes, kBlockAlignment));
    }
    return block;
  }

  template <std::integral... Factors>
  static Block takeZeroed(Factors... factors) {
    Block block = take(factors...);
    if (block) std::memset(static_cast<void*>(block.data_), 0, (sizeof(T) * ... * factors));
    return block;
  }

  explicit operator bool() const { return data_ != nullptr; }
  T* get() const { return data_; }
  T& operator[](std::ptrdiff_t i) const { return data_[i]; }
  T* operator->() const { return data_; }

  // Hands the array over; it goes back with rud_serv_deallocate.
  T* release() { return std::exchange(data_, nullptr); }

 private:
  T* data_ = nullptr;
};

// For tests: the allocation after `after` successful ones fails, once; a negative number stops
// this. Returns whether the failure asked for before is still to come.
bool failAllocation(std::int64_t after);
// How many blocks are in use.
std::int64_t liveBlocks();

}  // namespace rud
