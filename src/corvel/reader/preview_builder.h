// Writes the text of a preview, event by event.
#pragma once
#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "corvel/reader/markdown_preview.h"

namespace corvel {

class MarkdownPreviewBuilder {
 public:
  static constexpr size_t most_bytes = UINT32_MAX;

  explicit MarkdownPreviewBuilder(const Highlighting& highlighting, size_t limit = most_bytes)
      : highlighting_(highlighting), limit_(limit) {}

  void push_event(const markdown::Event& event);
  /// Without a style it is plain text.
  void push_text(std::string_view text, std::optional<TokenStyle> style);
  /// The quote that has just begun is a callout.
  void open_callout(PreviewCallout callout, std::string_view marker, std::string_view title,
                    TokenStyle style);

  size_t size() const { return preview_.text.size(); }
  /// Some of the text had no room.
  bool has_overflown() const { return has_overflown_; }
  MarkdownPreview take() { return std::move(preview_); }

 private:
  struct Heading {
    size_t line = 0;
    /// Behind the marker.
    size_t start = 0;
    std::string id;
  };
  struct Code {
    size_t start = 0;
    LineHighlighter highlighter;
  };

  void start(const markdown::Event& event);
  void end(markdown::Kind kind);
  void push_alone(const markdown::Event& event);

  void push_words(std::string_view text);
  void push_marked(std::string_view text, TokenStyle style);
  void push_quote_bar();
  void ensure_newline();
  bool is_at_line_start() const { return size() == 0 || preview_.text.back() == '\n'; }
  bool has_room(size_t bytes);
  PreviewSpan since(size_t start) const {
    return {static_cast<uint32_t>(start), static_cast<uint32_t>(size())};
  }

  void start_code(std::string_view info);
  void end_code();
  void end_heading();
  void start_item();
  void end_cell();
  void end_table();
  void start_link(const markdown::Event& event);
  void end_link();
  void end_quote();
  PreviewSpan add_target(std::string_view target);

  const Highlighting& highlighting_;
  const size_t limit_;
  MarkdownPreview preview_;
  bool has_overflown_ = false;

  /// The next number of each list that is open, if it counts.
  std::vector<std::optional<uint64_t>> lists_;
  std::optional<Heading> heading_;
  std::optional<Code> code_;
  std::optional<PreviewTable> table_;
  bool is_in_head_ = false;
  size_t cell_start_ = 0;

  size_t quotes_ = 0;
  size_t emphases_ = 0;
  size_t strikethroughs_ = 0;
  size_t links_ = 0;
  size_t link_start_ = 0;
  PreviewSpan link_target_;
  /// Links that name the same definition share its target.
  std::unordered_map<const char*, PreviewSpan> shared_targets_;
  /// The callout that is open, and how many quotes were when it began.
  struct OpenCallout {
    size_t index;
    size_t quotes;
  };
  std::vector<OpenCallout> callouts_;
  /// Time that went into colours.
  std::chrono::nanoseconds spent_{};
};

}  // namespace corvel
