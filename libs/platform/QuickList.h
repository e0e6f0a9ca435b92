#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <vector>

#include "runtime/Relaxed.h"

namespace meshlo {

/// Returns the next capacity of a growing list: 16 more while it is small, then a quarter more.
constexpr int NextQuickCapacity(int capacity) { return capacity + (capacity < 65 ? 16 : capacity / 4); }

/// A list of borrowed pointers. Delete moves the last item into the gap, unless the list keeps its order.
template <class T>
class TQuickList {
 public:
  using value_type = T*;
  using const_iterator = typename std::vector<T*>::const_iterator;

  explicit TQuickList(bool keepOrder = false) : keepOrder_(keepOrder) {}

  int Count() const { return static_cast<int>(items_.size()); }
  bool Empty() const { return items_.empty(); }
  int Capacity() const { return static_cast<int>(items_.capacity()); }
  T*& operator[](int index) { return items_[static_cast<std::size_t>(index)]; }
  T* operator[](int index) const { return items_[static_cast<std::size_t>(index)]; }
  const_iterator begin() const { return items_.begin(); }
  const_iterator end() const { return items_.end(); }

  void Add(T* item) { Insert(Count(), item); }
  void Insert(int index, T* item) {
    if (Count() == Capacity()) Grow();
    items_.insert(items_.begin() + index, item);
  }
  void Delete(int index) {
    if (keepOrder_) {
      items_.erase(items_.begin() + index);
    } else {
      items_[static_cast<std::size_t>(index)] = items_.back();
      items_.pop_back();
    }
  }
  /// Returns the index, or -1 if the item is not in the list.
  int IndexOf(const T* item) const {
    const auto at = std::find(begin(), end(), item);
    return at == end() ? -1 : static_cast<int>(at - begin());
  }
  void Clear() { items_ = {}; }
  void SetCount(int count) { items_.resize(static_cast<std::size_t>(count)); }
  void Grow() { items_.reserve(static_cast<std::size_t>(NextQuickCapacity(Capacity()))); }

 protected:
  std::vector<T*> items_;
  const bool keepOrder_;
};

/// A pool of borrowed objects. The first ActiveCount items are in use, and the others can be reused.
template <class T>
class TObjectPool : public TQuickList<T> {
 public:
  using TQuickList<T>::TQuickList;

  Relaxed<int> ActiveCount = 0;  // other threads may read this to find out whether any items are active

  /// Returns an unused item, which becomes active. If there is none, returns nullptr, and the caller passes a new item
  /// to AddActive.
  T* Reuse() {
    const int index = ActiveCount;
    if (index == this->Count()) return nullptr;
    ActiveCount = index + 1;
    return (*this)[index];
  }
  void AddActive(T* item) {
    this->Insert(ActiveCount, item);
    ActiveCount = ActiveCount + 1;
  }
  void ReleaseAt(int index) {
    ActiveCount = ActiveCount - 1;
    const auto place = this->items_.begin() + index, firstParked = this->items_.begin() + ActiveCount;
    if (this->keepOrder_)
      std::rotate(place, place + 1, firstParked + 1);
    else
      std::iter_swap(place, firstParked);
  }
  /// Makes an item available for reuse. Returns the index that it had, or -1 if it was not in the list.
  int Release(const T* item) {
    const int index = this->IndexOf(item);
    if (index >= 0 && index < ActiveCount) ReleaseAt(index);
    return index;
  }
  void SetCount(int count) {
    TQuickList<T>::SetCount(count);
    ActiveCount = count;
  }
  void Clear() {
    TQuickList<T>::Clear();
    ActiveCount = 0;
  }
};

/// A list that owns its records, and keeps deleted ones for reuse. New records are value-initialized; reused ones still
/// have their old contents.
template <class T>
class TRecordList {
 public:
  explicit TRecordList(bool keepOrder = false) : keepOrder_(keepOrder) {}

  int Count() const { return count_; }
  int Capacity() const { return static_cast<int>(slots_.size()); }
  T& operator[](int index) { return *slots_[static_cast<std::size_t>(index)]; }
  const T& operator[](int index) const { return *slots_[static_cast<std::size_t>(index)]; }

  T& Add() { return Insert(count_); }
  T& Insert(int index) {
    if (count_ == Capacity()) slots_.resize(static_cast<std::size_t>(NextQuickCapacity(Capacity())));
    const auto parked = slots_.begin() + count_++;
    if (!*parked) *parked = std::make_unique<T>();
    std::rotate(slots_.begin() + index, parked, parked + 1);
    return (*this)[index];
  }
  void Delete(int index) {
    const auto place = slots_.begin() + index, last = slots_.begin() + --count_;
    if (keepOrder_)
      std::rotate(place, place + 1, last + 1);
    else
      std::iter_swap(place, last);
  }
  /// Records above the new count are kept for reuse.
  void SetCount(int count) {
    while (count_ < count) Add();
    count_ = count;
  }
  /// Frees the records.
  void Clear() {
    slots_.clear();
    count_ = 0;
  }

 private:
  std::vector<std::unique_ptr<T>> slots_;
  int count_ = 0;
  const bool keepOrder_;
};

}  // namespace meshlo
