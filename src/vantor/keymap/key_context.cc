/*
 * Evaluates conditions on a stack of contexts that runs from the root inwards. A condition is a
 * tree whose inner parts are shared and constant, so copying one is cheap and can't change
 * another. The functions at the end build such trees, and `holds` walks them, testing
 * `Identifier`, `Equal` and `NotEqual` against the last context of the span alone.
 */
#include "vantor/keymap/key_context.h"

#include <algorithm>

namespace vantor {
namespace {

const KeyContextEntry* find(const KeyContext& context, const SharedText& key) {
  auto found = std::ranges::find(context, key, &KeyContextEntry::key);
  return found == context.end() ? nullptr : found;
}

}  // namespace

bool ContextPredicate::holds(Contexts contexts, Contexts all) const {
  if (contexts.empty()) return false;
  const KeyContextEntry* entry = find(contexts.back(), key_);
  switch (kind_) {
    case Kind::Identifier: return entry != nullptr;
    case Kind::Equal: return entry && entry->value == value_;
    // Holds as well where the key is missing or has no value.
    case Kind::NotEqual: return !(entry && entry->value == value_);
    case Kind::Descendant:
      // The outermost place where `left_` holds decides. With `Workspace`, `Pane`, `Editor` and a
      // `left_` that asks for `Workspace`, `right_` gets only `Pane` and `Editor`, as `all` too,
      // so a `Not` in it doesn't look further out.
      for (size_t length = 1; length < contexts.size(); ++length) {
        if (left_->holds(contexts.first(length), all)) {
          Contexts inside = contexts.subspan(length);
          return right_->holds(inside, inside);
        }
      }
      return false;
    case Kind::Not:
      // Goes through `all`, not `contexts`: a match deeper than the place in question makes it
      // fail too.
      for (size_t length = 1; length <= all.size(); ++length) {
        if (left_->holds(all.first(length), all)) return false;
      }
      return true;
    case Kind::And: return left_->holds(contexts, all) && right_->holds(contexts, all);
    case Kind::Or: return left_->holds(contexts, all) || right_->holds(contexts, all);
  }
  return false;
}

ContextPredicate ContextPredicate::pair(Kind kind, ContextPredicate left, ContextPredicate right) {
  ContextPredicate both(kind);
  both.left_ = std::make_shared<const ContextPredicate>(std::move(left));
  both.right_ = std::make_shared<const ContextPredicate>(std::move(right));
  return both;
}

ContextPredicate context_is(SharedText name) {
  ContextPredicate predicate(ContextPredicate::Kind::Identifier);
  predicate.key_ = std::move(name);
  return predicate;
}

ContextPredicate context_equals(SharedText key, SharedText value) {
  ContextPredicate predicate(ContextPredicate::Kind::Equal);
  predicate.key_ = std::move(key);
  predicate.value_ = std::move(value);
  return predicate;
}

ContextPredicate context_differs(SharedText key, SharedText value) {
  ContextPredicate predicate = context_equals(std::move(key), std::move(value));
  predicate.kind_ = ContextPredicate::Kind::NotEqual;
  return predicate;
}

ContextPredicate context_inside(ContextPredicate ancestor, ContextPredicate inner) {
  return ContextPredicate::pair(ContextPredicate::Kind::Descendant, std::move(ancestor),
                                std::move(inner));
}

ContextPredicate operator!(ContextPredicate predicate) {
  // `Not` uses `left_` alone; `right_` stays null.
  ContextPredicate inverse(ContextPredicate::Kind::Not);
  inverse.left_ = std::make_shared<const ContextPredicate>(std::move(predicate));
  return inverse;
}

ContextPredicate operator&&(ContextPredicate left, ContextPredicate right) {
  return ContextPredicate::pair(ContextPredicate::Kind::And, std::move(left), std::move(right));
}

ContextPredicate operator||(ContextPredicate left, ContextPredicate right) {
  return ContextPredicate::pair(ContextPredicate::Kind::Or, std::move(left), std::move(right));
}

}  // namespace vantor
