/*
 * Keeps two states side by side: the drag, and the copy with its text. A drag becomes Over by its
 * first move alone; any change of target or files makes it Stale, and it stays so until it leaves
 * or is dropped. Copies and plain texts take their numbers from one counter, so late news or a
 * late timer can be told from what is shown now. A copy is stopped through a flag shared with
 * whoever does the copying.
 */
#include "corvel/file_drop/file_drop.h"

#include <fmt/format.h>

#include <utility>

namespace corvel {

// ---- The drag ----

bool FileDrop::move(DropAim aim) {
  // Stored even for a stale drag, since take() also asks whether the last move was over a cell.
  const bool was_over_cell = std::exchange(is_over_cell_, aim.is_over_cell);
  if (!has_hover()) {
    if (aim.target) {
      hover_ = Over{*std::move(aim.target), aim.files};
    } else {
      hover_ = Stale{};
    }
    return true;
  }
  const auto* over = std::get_if<Over>(&hover_);
  const bool stays = over && aim.target == over->target && aim.files == over->files;
  // Coming back to the first target doesn't help: nothing leads from Stale to Over.
  if (over && !stays) hover_ = Stale{};
  return (over && !stays) || was_over_cell != aim.is_over_cell;
}

std::expected<SpaceDropTarget, std::string> FileDrop::take(const DropAim& aim) {
  // The drag is over with the drop, even if the drop is refused below.
  const auto hover = std::exchange(hover_, NoDrag{});
  if (std::holds_alternative<NoDrag>(hover))
    return std::unexpected("Наведите файлы на открытую панель Space");
  const auto* over = std::get_if<Over>(&hover);
  const bool counts = over && aim.files > 0 && aim.files == over->files && aim.is_over_cell &&
                      is_over_cell_ && aim.target == over->target;
  if (!counts) return std::unexpected("Нет доступного каталога Space или панель сменилась");
  if (copy_) return std::unexpected("Дождитесь завершения копирования файлов");
  return over->target;
}

// ---- The copy ----

uint64_t FileDrop::begin_copy(SpaceDropTarget target,
                              std::shared_ptr<std::atomic<bool>> keeps_going) {
  // Expects that no copy is running, which take() makes sure of: the flag of an earlier one would
  // not be cleared here.
  copy_ = Copy{std::move(target), std::move(keeps_going)};
  status_ = Status{++last_number_, "Подготовка файлов…"};
  return last_number_;
}

bool FileDrop::tell(uint64_t copy, const DropNews& news) {
  if (!status_ || status_->number != copy) return false;
  // Ends the copy but leaves the status, so the last text stays until it expires or is replaced.
  if (news.is_last) end_copy();
  status_->text = news.text;
  return true;
}

uint64_t FileDrop::show(std::string text) {
  end_copy();
  status_ = Status{++last_number_, std::move(text)};
  return last_number_;
}

bool FileDrop::expire(uint64_t number) {
  if (!status_ || status_->number != number) return false;
  status_.reset();
  return true;
}

void FileDrop::end_copy() {
  if (copy_) *copy_->keeps_going = false;
  copy_.reset();
}

// ---- What changes around it ----

bool FileDrop::check(bool is_dragging, const std::optional<SpaceDropTarget>& now) {
  // A drag that has left is cleared first, so its old target can't count as a change below.
  bool has_left = !is_dragging && has_hover();
  if (has_left) hover_ = NoDrag{};
  const auto* over = std::get_if<Over>(&hover_);
  // No target now is unequal to any target, so a lost pane ends the copy too.
  const bool holds = (!copy_ || now == copy_->target) && (!over || now == over->target);
  // reset() stands first, as a drag that has left would otherwise skip it and let the copy go on.
  return (!holds && reset()) || has_left;
}

bool FileDrop::reset() {
  // Read before anything is cleared. A drag still under way becomes Stale and not NoDrag, or its
  // next move would start it afresh.
  const bool was_seen = std::holds_alternative<Over>(hover_) || status_;
  if (has_hover()) hover_ = Stale{};
  end_copy();
  status_.reset();
  return was_seen;
}

// ---- What is seen ----

std::optional<DropHint> FileDrop::hint() const {
  const auto* over = std::get_if<Over>(&hover_);
  // The drag goes before the status. Off the cells, or once stale, it hides and the status shows
  // again.
  if (over && is_over_cell_) {
    if (copy_) return DropHint{"Копирование уже идёт", "Дождитесь завершения"};
    const SpaceDropTarget& target = over->target;
    return DropHint{fmt::format("Файлов: {}  ·  {}  ·  Space: {}", over->files, target.server,
                                target.space_name),
                    target.folder};
  }
  if (!status_) return std::nullopt;
  return DropHint{copy_ ? "Копирование  ·  Esc — отменить" : "Файлы Space", status_->text};
}

}  // namespace corvel
