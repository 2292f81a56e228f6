// Where a key is pressed: elements describe themselves by a context, and a
// binding may hold only in some of them.
//
//   KeyContext editor{{"Editor"}, {"mode", "full"}};
//   ContextPredicate in_editor = context_is("Editor") && !context_equals("mode", "read");
#pragma once
#include <memory>
#include <optional>
#include <span>

#include "vantor/values/font.h"
#include "vantor/values/shared_text.h"

namespace vantor {

struct KeyContextEntry {
  SharedText key;
  std::optional<SharedText> value = {};
  friend bool operator==(const KeyContextEntry&, const KeyContextEntry&) = default;
};

/// Copies share the entries: make it once and keep it.
using KeyContext = SharedList<KeyContextEntry>;

/// A condition on the contexts from the root of the window to the place of the
/// key press. Without any context none holds.
class ContextPredicate {
 public:
  bool holds(std::span<const KeyContext> contexts) const { return holds(contexts, contexts); }

  friend ContextPredicate context_is(SharedText name);
  friend ContextPredicate context_equals(SharedText key, SharedText value);
  friend ContextPredicate context_differs(SharedText key, SharedText value);
  friend ContextPredicate context_inside(ContextPredicate ancestor, ContextPredicate inner);
  friend ContextPredicate operator!(ContextPredicate predicate);
  friend ContextPredicate operator&&(ContextPredicate left, ContextPredicate right);
  friend ContextPredicate operator||(ContextPredicate left, ContextPredicate right);

 private:
  enum class Kind { Identifier, Equal, NotEqual, Descendant, Not, And, Or };
  using Contexts = std::span<const KeyContext>;

  explicit ContextPredicate(Kind kind) : kind_(kind) {}
  static ContextPredicate pair(Kind kind, ContextPredicate left, ContextPredicate right);
  /// `contexts` ends at the place in question; `all` goes on to the place of the key press.
  bool holds(Contexts contexts, Contexts all) const;

  Kind kind_;
  SharedText key_;
  SharedText value_;
  std::shared_ptr<const ContextPredicate> left_;
  std::shared_ptr<const ContextPredicate> right_;
};

/// The innermost context has an entry of that name.
ContextPredicate context_is(SharedText name);
ContextPredicate context_equals(SharedText key, SharedText value);
ContextPredicate context_differs(SharedText key, SharedText value);
/// `ancestor` holds somewhere further out, and `inner` for what lies inside of it.
ContextPredicate context_inside(ContextPredicate ancestor, ContextPredicate inner);
/// Holds where `predicate` holds at no place on the way.
ContextPredicate operator!(ContextPredicate predicate);
ContextPredicate operator&&(ContextPredicate left, ContextPredicate right);
ContextPredicate operator||(ContextPredicate left, ContextPredicate right);

}  // namespace vantor
