// A list that lives as long as its arena. It is built once, in order, and costs
// nothing to destroy.
#pragma once
#include <cstddef>
#include <iterator>
#include <utility>

#include "vantor/values/arena.h"

namespace vantor {

template <class T>
class ArenaList {
  struct Node {
    T value;
    Node* next = nullptr;
  };

 public:
  class Iterator {
   public:
    using value_type = T;
    using difference_type = ptrdiff_t;
    using iterator_category = std::forward_iterator_tag;
    using reference = T&;
    using pointer = T*;

    Iterator() = default;
    explicit Iterator(Node* node) : node_(node) {}
    T& operator*() const { return node_->value; }
    Iterator& operator++() {
      node_ = node_->next;
      return *this;
    }
    // The step reads `next`, so the iterator must not be at the end.
    Iterator operator++(int) { return std::exchange(*this, Iterator(node_->next)); }
    friend bool operator==(Iterator, Iterator) = default;

   private:
    Node* node_ = nullptr;
  };

  // The new node is linked behind the last one, so appending never walks the list and never moves
  // a value: the returned reference stays good as long as the arena keeps the node. In an empty
  // list `last_` is null and the node becomes `first_`.
  T& push_back(Arena& arena, T value) {
    Node* node = &*arena.alloc(Node{std::move(value)});
    (last_ ? last_->next : first_) = node;
    last_ = node;
    return node->value;
  }

  bool empty() const { return !first_; }
  Iterator begin() const { return Iterator(first_); }
  // Null is also the `next` of the last node, so an empty list begins at its end.
  Iterator end() const { return Iterator(nullptr); }

 private:
  Node* first_ = nullptr;
  Node* last_ = nullptr;
};

}  // namespace vantor
