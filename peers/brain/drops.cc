/*
 * Takes a file from a client piece by piece and gives it its name last. `prepare` opens a file
 * without a name and hands out a ticket, each chunk is appended and hashed, and `finish` compares
 * size and SHA-256 before it names the file. The ticket owns the file, so a ticket that ends early
 * takes the file with it. `check_drop` compares the target with the session and has to come before
 * `prepare`, which relies on the target being there.
 */
#include "peers/brain/drops.h"

#include <fmt/format.h>

#include "base/base64.h"
#include "base/control_chars.h"
#include "base/sha256.h"
#include "base/utf8.h"
#include "platform/os/disk.h"
#include "platform/os/random.h"

namespace brain {

using base::ErrorKind;
using base::Result;
using platform::disk;
using platform::File;

namespace {

std::optional<uint64_t> number_in(const json::Value& params, std::string_view key) {
  const json::Value* number = params.find(key);
  return number ? number->u64() : std::nullopt;
}

// The name has to be a single step below the folder: a slash or `..` would lead elsewhere. Spaces,
// quotes and a leading dash are allowed.
bool is_file_name(std::string_view name) {
  return !name.empty() && name != "." && name != ".." && !name.contains('/') &&
         base::is_valid_utf8(name) && !base::has_control(name);
}

auto refuse_disk(const base::Error& error, std::string_view name) {
  if (error.kind == ErrorKind::Exists)
    return refuse("exists", fmt::format("`{}` already exists", name));
  return refuse("failed", error.text);
}

/// A file that gets its name at the end. Some disks know none without a name: there it has one
/// that says what it is.
class UnfinishedFile {
 public:
  static Result<UnfinishedFile> create(const std::string& folder, const std::string& id) {
    UnfinishedFile made;
    made.folder_ = TRY(disk().open(folder, platform::Open::Folder));
    Result<File> file = disk().open(made.folder_, platform::Open::Unnamed);
    // On a full disk a file with a name would fare no better, so that error is kept. After any
    // other error a hidden `.part` file is tried.
    if (!file && file.error().kind != ErrorKind::DiskFull) {
      made.part_ = fmt::format(".{}.part", id);
      file = disk().open({made.folder_, made.part_}, platform::Open::CreateNew);
    }
    // If this fails, `file_` stays empty, and the destructor doesn't remove a `.part` file that
    // isn't ours.
    made.file_ = TRY(std::move(file));
    return made;
  }
  // The destructor below keeps the compiler from adding a move by itself, and both the Result and
  // the Ticket need one.
  UnfinishedFile(UnfinishedFile&&) = default;
  ~UnfinishedFile() {
    if (file_ && !part_.empty()) (void)disk().remove({folder_, part_});
  }

  const File& file() const { return file_; }
  const File& folder() const { return folder_; }

  /// Fails where the name is taken.
  Result<> give_name(const std::string& name) {
    const platform::Place place(folder_, name);
    TRY(part_.empty() ? disk().link(file_, place)
                      : disk().rename({folder_, part_}, place, platform::IfExists::Refuse));
    // Tells the destructor that there is nothing to remove. After a failure this isn't reached,
    // and the `.part` file goes away with the object.
    file_ = {};
    return {};
  }

 private:
  UnfinishedFile() = default;

  File folder_;
  File file_;
  std::string part_;
};

}  // namespace

Answer check_drop(const Session& session, std::string_view boot_id, const json::Value& params) {
  const json::Value* target = params.find("target");
  const auto pane = target ? session.find_pane(text_in(*target, "pane")) : nullptr;
  const bool is_here =
      pane && !pane->end_text() && text_in(*target, "uuid") == session.instance_uuid() &&
      text_in(*target, "boot") == boot_id && text_in(*target, "tab") == pane->info().tab_id &&
      text_in(*target, "space") == pane->info().workspace_id;
  // The root has to be the folder that the Space has now. A Space without a folder never matches.
  if (is_here) {
    for (const headless::WorkspaceInfo& space : session.spaces()) {
      if (space.workspace_id == pane->info().workspace_id && space.cwd &&
          *space.cwd == text_in(*target, "root"))
        return true;
    }
  }
  return refuse("stale_target", "the pane or its space has changed");
}

// `prepare` fills the first five members in this order; the last two start from their defaults.
struct Drops::Ticket {
  uint64_t client;
  std::string folder;
  std::string name;
  uint64_t size;
  UnfinishedFile file;
  uint64_t written = 0;
  base::Sha256Stream digest = {};
};

// Defined here because the map's destructor needs the whole Ticket, which the header only
// declares.
Drops::Drops() = default;
Drops::~Drops() = default;

Answer Drops::answer(uint64_t client, const json::Value& params) {
  const std::string action = text_in(params, "action");
  if (action == "prepare") return prepare(client, params);
  auto found = tickets_.find(text_in(params, "ticket"));
  if (found == tickets_.end() || found->second->client != client)
    return refuse("not_found", "there is no such ticket");
  if (action == "chunk") return take_chunk(*found->second, params);
  // The ticket leaves the map before `finish` runs, so there is one try: if it fails, the file is
  // dropped on return. A refused chunk, in contrast, leaves the ticket in place.
  const std::unique_ptr<Ticket> ticket = std::move(found->second);
  tickets_.erase(found);
  if (action == "finish") return finish(*ticket, params);
  return json::Object{};  // cancelled
}

void Drops::client_left(uint64_t client) {
  std::erase_if(tickets_, [&](const auto& entry) { return entry.second->client == client; });
}

Answer Drops::prepare(uint64_t client, const json::Value& params) {
  const std::string name = text_in(params, "name");
  const auto size = number_in(params, "size");
  if (!is_file_name(name) || !size) return refuse("bad_params", "that is no name of a file");
  const std::string folder = text_in(*params.find("target"), "root");
  auto id = platform::random_hex(16);
  auto file = id ? UnfinishedFile::create(folder, *id) : std::unexpected(id.error());
  if (!file) return refuse_disk(file.error(), name);
  // Spares the client from sending a whole file for nothing. The name can still be taken while the
  // pieces come, so `give_name` refuses that again at the end.
  if (disk().info({file->folder(), name})) return refuse_disk({ErrorKind::Exists, 0, ""}, name);
  tickets_[*id] = std::make_unique<Ticket>(client, folder, name, *size, *std::move(file));
  return json::Object{{"ticket", *id}};
}

Answer Drops::take_chunk(Ticket& ticket, const json::Value& params) {
  const std::string* data = params.find_string("data");
  const auto bytes = data ? base::decode_base64(*data) : std::nullopt;
  // `written` never exceeds `size`, so the subtraction can't wrap, as a sum with the offset could.
  // With a size of 10 and 6 written, only offset 6 with at most 4 bytes fits.
  const bool fits = bytes && number_in(params, "offset") == ticket.written &&
                    bytes->size() <= ticket.size - ticket.written;
  if (!fits) return refuse("bad_params", "that isn't the next piece of the file");
  if (auto written = write_all(ticket.file.file(), *bytes); !written)
    return refuse_disk(written.error(), ticket.name);
  ticket.digest.add(*bytes);
  ticket.written += bytes->size();
  return json::Object{{"written", ticket.written}};
}

Answer Drops::finish(Ticket& ticket, const json::Value& params) {
  const std::string sha256 = base::to_hex(ticket.digest.finish());
  // An empty file needs no chunk: 0 of 0 bytes are written, and the hash is that of no input.
  if (ticket.written != ticket.size || text_in(params, "sha256") != sha256)
    return refuse("bad_params", "the file isn't complete");
  if (auto named = ticket.file.give_name(ticket.name); !named)
    return refuse_disk(named.error(), ticket.name);
  return json::Object{{"path", platform::join_path(ticket.folder, ticket.name)},
                      {"size", ticket.size},
                      {"sha256", sha256}};
}

}  // namespace brain
