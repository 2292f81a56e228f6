#include "markdown/parse.h"

#include "markdown/blocks.h"

namespace markdown {

void parse(std::string_view text, const EventSink& sink) {
  Definitions definitions;
  // What is defined may be named before.
  if (text.contains("]:")) BlockReader(definitions).read(text);
  BlockReader(definitions, sink).read(text);
}

}  // namespace markdown
