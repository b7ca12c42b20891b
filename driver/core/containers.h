// Containers that can say that memory was refused. Elements are plain data: they are moved as bytes and not destroyed.
#pragma once

#include <type_traits>

#include "driver/core/memory.h"

template <class T>
class DevVector {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  DevVector() = default;
  ~DevVector() { Clear(); }
  DevVector(const DevVector&) = delete;
  DevVector& operator=(const DevVector&) = delete;

  uint32_t Size() const { return size_; }
  T& operator[](uint32_t i) { return items_[i]; }
  const T& operator[](uint32_t i) const { return items_[i]; }
  T* begin() { return items_; }
  T* end() { return items_ + size_; }
  const T* begin() const { return items_; }
  const T* end() const { return items_ + size_; }

  // FALSE when memory is refused; the vector is then unchanged.
  BOOL Reserve(uint32_t count) {
    if (count <= capacity_) return TRUE;
    uint32_t room = capacity_ < 4 ? 4 : capacity_ * 2;
    if (room < count) room = count;
    if (uint64_t{room} * sizeof(T) > 0x7FFFFFFF) return FALSE;
    T* grown = static_cast<T*>(DevAlloc(room * sizeof(T)));
    if (!grown) return FALSE;
    if (size_) __builtin_memcpy(static_cast<void*>(grown), items_, size_ * sizeof(T));
    DevFree(items_);
    items_ = grown;
    capacity_ = room;
    return TRUE;
  }

  BOOL Insert(uint32_t at, const T& item) {
    T copy = item;  // may lie in this vector
    if (!Reserve(size_ + 1)) return FALSE;
    __builtin_memmove(static_cast<void*>(items_ + at + 1), items_ + at, (size_ - at) * sizeof(T));
    items_[at] = copy;
    ++size_;
    return TRUE;
  }
  BOOL Append(const T& item) {
    if (size_ == capacity_) return Insert(size_, item);
    items_[size_++] = item;
    return TRUE;
  }

  // A new last element for the caller to fill; null when memory is refused.
  T* AppendUnset() {
    if (size_ == capacity_ && !Reserve(size_ + 1)) return nullptr;
    return &items_[size_++];
  }

  // Grows with copies of `fill`, or drops the tail.
  BOOL Resize(uint32_t count, const T& fill) {
    T copy = fill;  // may lie in this vector
    if (!Reserve(count)) return FALSE;
    for (uint32_t i = size_; i < count; ++i) items_[i] = copy;
    size_ = count;
    return TRUE;
  }

  // Keeps the memory.
  void RemoveAll() { size_ = 0; }

  void RemoveAt(uint32_t at) {
    --size_;
    __builtin_memmove(static_cast<void*>(items_ + at), items_ + at + 1, (size_ - at) * sizeof(T));
  }

  void Clear() {
    DevFree(items_);
    items_ = nullptr;
    size_ = capacity_ = 0;
  }

 private:
  T* items_ = nullptr;
  uint32_t size_ = 0;
  uint32_t capacity_ = 0;
};

// Ordered map. Pointers into it hold until the next insertion or removal.
template <class K, class V>
class DevMap {
 public:
  struct Entry {
    K key;
    V value;
  };

  uint32_t Size() const { return entries_.Size(); }
  Entry* begin() { return entries_.begin(); }
  Entry* end() { return entries_.end(); }

  V* Find(const K& key) {
    uint32_t at = LowerBound(key);
    return at < entries_.Size() && !(key < entries_[at].key) ? &entries_[at].value : nullptr;
  }
  const V* Find(const K& key) const { return const_cast<DevMap*>(this)->Find(key); }

  // Adds the key or replaces its value; null when memory is refused.
  V* Set(const K& key, const V& value) {
    uint32_t at = LowerBound(key);
    if (at < entries_.Size() && !(key < entries_[at].key)) {
      entries_[at].value = value;
    } else if (!entries_.Insert(at, Entry{key, value})) {
      return nullptr;
    }
    return &entries_[at].value;
  }

  BOOL Erase(const K& key) {
    uint32_t at = LowerBound(key);
    if (at >= entries_.Size() || key < entries_[at].key) return FALSE;
    entries_.RemoveAt(at);
    return TRUE;
  }

  void Clear() { entries_.Clear(); }

 private:
  uint32_t LowerBound(const K& key) const {
    uint32_t low = 0, high = entries_.Size();
    while (low < high) {
      uint32_t middle = (low + high) / 2;
      if (entries_[middle].key < key) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  DevVector<Entry> entries_;
};
