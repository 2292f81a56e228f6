// Somebody who reads a file: the document that is shown, the line that was asked for, what is
// selected and what was searched for. Work that takes long is handed out, to be done on another
// thread, and its result handed back:
//
//   if (auto change = reader.change_document(ViewMode::Raw, layout)) {
//     std::shared_ptr<const Document> document = change->make();      // in the background
//     reader.finish(*change, document, view);
//   }
//
// Whoever shows it asks for `take_scroll` in each frame.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "corvel/reader/document.h"
#include "corvel/reader/selection.h"

namespace corvel {

/// A new form of a document.
struct DocumentChange {
  std::shared_ptr<const Document> from;
  ViewMode mode = ViewMode::Code;
  DocumentLayout layout;
  Highlighting highlighting;

  std::shared_ptr<const Document> make() const;
};

struct SearchJob {
  std::shared_ptr<const Document> document;
  SearchQuery query;
  /// The search is repeated in a new text, and the reader stays where they are.
  bool keeps_place = false;

  SearchOutcome run(const std::stop_token& stop) const { return document->find(query, stop); }
};

/// A place to bring into sight.
struct ScrollTo {
  size_t row = 0;
  /// To the top or the middle; else to the middle, unless it can be seen where it is.
  bool to_top = false;
  bool to_middle = false;
  /// The offset of a character, where that has to be seen and not only the row.
  std::optional<size_t> offset;
};

class Reader {
 public:
  // ---- The document ----

  /// Null before there is one.
  const std::shared_ptr<const Document>& document() const { return document_; }
  /// Shows a document in place of the one before. A search goes on in it, see `restart_search`.
  void open(std::shared_ptr<const Document> document);
  void close() { *this = Reader(); }

  /// None where the document is shown so already, or is being made.
  std::optional<DocumentChange> change_document(ViewMode mode, const DocumentLayout& layout,
                                                Highlighting highlighting = {});
  /// What is seen of a document.
  struct View {
    size_t top_row = 0;
    /// The line that was asked for stands in the middle.
    bool has_target_centred = false;
  };
  /// False where something else is wanted by now. The view stays where it is, as far as the text
  /// is the same.
  bool finish(const DocumentChange& change, std::shared_ptr<const Document> document, View view);
  bool is_preparing() const { return wanted_.has_value(); }
  /// The mode that is shown, or will be.
  std::optional<ViewMode> mode() const;
  DocumentLayout layout() const;

  // ---- The line that was asked for ----

  struct Line {
    uint64_t line = 1;
    std::optional<uint64_t> column;
  };
  struct Target {
    size_t row = 0;
    /// The offset of the character.
    std::optional<size_t> offset;
  };
  /// May come before the document does. False while there is none, or where it has no such line.
  bool go_to(Line line);
  /// Shows a row as if its line had been asked for.
  void go_to_row(size_t row);
  void forget_line();
  const std::optional<Target>& target() const { return target_; }

  /// What the reader must know of the document: "Truncated: showing only …"
  std::string notice() const;

  /// The place to scroll to, which is given once. None while a document in another mode is on its
  /// way.
  std::optional<ScrollTo> take_scroll() {
    const bool is_early = wanted_ && document_ && wanted_->mode != document_->mode;
    return is_early ? std::nullopt : std::exchange(scroll_, std::nullopt);
  }

  /// There is a place that nobody has taken yet.
  bool is_scrolling() const { return scroll_.has_value(); }

  // ---- Selecting ----

  ReaderSelection selection;

  // ---- Searching ----

  struct Search {
    SearchQuery query;
    /// Replaced as a whole.
    std::shared_ptr<const Matches> matches = std::make_shared<Matches>();
    std::optional<size_t> current;
    bool is_running = false;
    /// Why nothing can be found.
    std::string problem;
  };
  const Search& search() const { return search_; }
  /// Forgets what was found. None where there is nothing to look for.
  std::optional<SearchJob> start_search(SearchQuery query);
  /// The same query in a new document.
  std::optional<SearchJob> restart_search();
  void finish_search(const SearchJob& job, SearchOutcome outcome);
  void step_match(bool forward);

 private:
  struct Wanted {
    ViewMode mode;
    DocumentLayout layout;
    friend bool operator==(const Wanted&, const Wanted&) = default;
  };
  void locate_line();
  void scroll_to_target();
  std::optional<size_t> find_column(size_t row, uint64_t column, size_t& found_row) const;

  std::shared_ptr<const Document> document_;
  std::optional<Wanted> wanted_;
  std::optional<Line> line_;
  std::optional<Target> target_;
  std::optional<ScrollTo> scroll_;
  Search search_;
};

}  // namespace corvel
