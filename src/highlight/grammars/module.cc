// The module's function, and the highlighters that it hands out.
#include <KSyntaxHighlighting/AbstractHighlighter>
#include <KSyntaxHighlighting/State>
#include <memory>
#include <mutex>
#include <utility>

#include "highlight/grammars/grammars.h"
#include "highlight/line_highlighter.h"

namespace highlight {
namespace {

/// Each highlighter has languages of its own for as long as it lives. The next one takes them over,
/// with all that they have read by then.
class Shelf {
 public:
  std::unique_ptr<Grammars> take() {
    {
      std::lock_guard lock(lock_);
      if (!free_.empty()) {
        std::unique_ptr<Grammars> taken = std::move(free_.back());
        free_.pop_back();
        return taken;
      }
    }
    return std::make_unique<Grammars>();
  }
  void give_back(std::unique_ptr<Grammars> grammars) {
    constexpr size_t most = 2;
    std::lock_guard lock(lock_);
    if (free_.size() < most) free_.push_back(std::move(grammars));
  }

 private:
  std::mutex lock_;
  std::vector<std::unique_ptr<Grammars>> free_;  // under the lock
};

/// Never destroyed: threads may colour a text until the program has ended.
Shelf& shelf() {
  static Shelf& shelf = *new Shelf;
  return shelf;
}

class Highlighter final : public KSyntaxHighlighting::AbstractHighlighter {
 public:
  explicit Highlighter(std::unique_ptr<Grammars> grammars) : grammars_(std::move(grammars)) {}
  ~Highlighter() override {
    state_ = {};
    setDefinition({});
    shelf().give_back(std::move(grammars_));
  }

  bool choose(std::string_view name, std::string_view text) {
    setDefinition(grammars_->choose(name, text));
    return definition().isValid();
  }

  bool highlight(std::string_view line, uint32_t start, StyleRuns& runs) {
    constexpr size_t longest = 16 << 10;
    if (line.size() > longest) return false;
    buffer_ = QString::fromUtf8(line.data(), static_cast<int>(line.size()));
    line_ = line;
    start_ = start;
    runs_ = &runs;
    units_ = 0;
    constexpr std::string_view byte_order_mark = "\uFEFF";
    bytes_ = line.starts_with(byte_order_mark) ? byte_order_mark.size() : 0;  // Qt leaves it out
    state_ = highlightLine(buffer_, state_);
    return true;
  }

 private:
  /// The byte where a UTF-16 unit stands. Asked in their order, so that each is passed once.
  uint32_t byte_of(int unit) {
    if (static_cast<size_t>(buffer_.size()) == line_.size()) return static_cast<uint32_t>(unit);
    while (units_ < unit && bytes_ < line_.size()) {
      // Four bytes are a pair of units.
      units_ += static_cast<unsigned char>(line_[bytes_]) >= 0xF0 ? 2 : 1;
      do ++bytes_;
      while (bytes_ < line_.size() && (line_[bytes_] & 0xC0) == 0x80);
    }
    return static_cast<uint32_t>(bytes_);
  }

  void applyFormat(int offset, int length, const KSyntaxHighlighting::Format& format) override {
    const std::optional<TokenStyle> style = length > 0 ? grammars_->style_of(format) : std::nullopt;
    if (!style) return;
    const uint32_t start = start_ + byte_of(offset), end = start_ + byte_of(offset + length);
    if (!runs_->empty() && runs_->back().end == start && runs_->back().style == *style) {
      runs_->back().end = end;
    } else {
      runs_->push_back({start, end, *style});
    }
  }

  std::unique_ptr<Grammars> grammars_;
  KSyntaxHighlighting::State state_;

  // The line that is being coloured.
  QString buffer_;
  std::string_view line_;
  uint32_t start_ = 0;
  StyleRuns* runs_ = nullptr;
  int units_ = 0;
  size_t bytes_ = 0;
};

}  // namespace
}  // namespace highlight

extern "C" __attribute__((visibility("default"))) void corvel_choose_grammar_1(
    std::string_view name, std::string_view text, highlight::LineHighlighter& chosen) {
  auto highlighter = std::make_shared<highlight::Highlighter>(highlight::shelf().take());
  if (!highlighter->choose(name, text)) return;
  chosen = [highlighter = std::move(highlighter)](std::string_view line, uint32_t start,
                                                  highlight::StyleRuns& runs) {
    return highlighter->highlight(line, start, runs);
  };
}
