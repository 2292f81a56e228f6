/*
 * Sorts a label into its kind by exact comparison, before the label is moved into the answer.
 */
#include "vantor/platform/window.h"

namespace vantor {

PromptAnswer PromptAnswer::from_label(SharedText label) {
  Kind kind = label == SharedText("Ok")       ? Kind::Ok
              : label == SharedText("Cancel") ? Kind::Cancel
                                              : Kind::Other;
  return {kind, std::move(label)};
}

}  // namespace vantor
