// The platform's operations that other programs carry out: opening things, dialogs,
// and the store of secrets.
#include "platform/desktop/placement.h"
#include "platform/desktop/shell.h"
#include "platform/os/credentials.h"
#include "platform/os/path.h"
#include "vantor/desktop/system_call.h"
#include "vantor/desktop/windows_platform.h"

namespace vantor {

using namespace platform;

// ---- Opening ----

void WindowsPlatform::do_in_background(std::string what, std::function<base::Result<>()> work) {
  background_executor()
      .spawn([what = std::move(what), work = std::move(work)] {
        base::Result<> done = work();
        if (!done) done.error().text = what + ": " + done.error().text;
        log_error_with_module(done);
      })
      .detach();
}

void WindowsPlatform::open_url(std::string_view url) {
  if (url.empty()) return;
  std::string target(url);
  do_in_background("Opening url: " + target, [target] { return open_with_desktop(target); });
}

void WindowsPlatform::open_with_system(std::string_view path) {
  if (path.empty()) return;
  std::string target(path);
  do_in_background("Opening " + target + " with system",
                   [target] { return open_with_desktop(target); });
}

void WindowsPlatform::reveal_path(std::string_view path) {
  if (path.empty()) return;
  std::string target(path);
  do_in_background("Revealing path " + target + " in explorer",
                   [target] { return reveal_in_folder(target); });
}

// ---- Dialogs ----

HWND WindowsPlatform::dialog_owner() const {
  HWND active = GetActiveWindow();
  return parts_->windows.contains(active) ? active : nullptr;
}

base::Receiver<ChosenPaths> WindowsPlatform::prompt_for_paths(PathPromptOptions options) {
  auto [sender, receiver] = base::channel<ChosenPaths>(1);
  FileDialog dialog{
      .owner = dialog_owner(), .folders = options.directories, .several = options.multiple};
  if (options.prompt) dialog.accept_label = options.prompt->into_string();
  background_executor()
      .spawn([sender, dialog] { (void)sender.send(choose_files(dialog)); })
      .detach();
  return std::move(receiver);
}

base::Receiver<ChosenPath> WindowsPlatform::prompt_for_new_path(std::string folder,
                                                                std::optional<std::string> name) {
  auto [sender, receiver] = base::channel<ChosenPath>(1);
  SaveDialog dialog{.owner = dialog_owner(), .name = std::move(name)};
  if (!folder.empty()) {
    base::Result<std::string> absolute = absolute_path(folder);
    if (absolute) dialog.folder = *absolute;
    if (!absolute)
      absolute.error().text = "failed to canonicalize directory: " + absolute.error().text;
    log_error_with_module(absolute);
  }
  background_executor()
      .spawn([sender, dialog] { (void)sender.send(choose_new_file(dialog)); })
      .detach();
  return std::move(receiver);
}

// ---- Secrets ----

namespace {

std::string target_name(const std::string& url) {
  return "kelm:url=" + url;
}

}  // namespace

TaskHandle<base::Result<>> WindowsPlatform::write_credentials(std::string url, Credentials secret) {
  return background_executor().spawn(
      [url = std::move(url), secret = std::move(secret)]() mutable -> base::Result<> {
        std::string target = target_name(url);
        CREDENTIALW entry{};
        entry.Type = CRED_TYPE_GENERIC;
        entry.TargetName = target.c_str();
        GetSystemTimeAsFileTime(&entry.LastWritten);
        entry.CredentialBlobSize = static_cast<DWORD>(secret.secret.size());
        entry.CredentialBlob = secret.secret.data();
        entry.Persist = CRED_PERSIST_LOCAL_MACHINE;
        entry.UserName = secret.user.c_str();
        if (CredWriteW(&entry, 0)) return {};
        return std::unexpected(last_system_error());
      });
}

TaskHandle<base::Result<Credentials>> WindowsPlatform::read_credentials(std::string url) {
  return background_executor().spawn([url = std::move(url)]() -> base::Result<Credentials> {
    CREDENTIALW* entry = nullptr;
    if (!CredReadW(target_name(url).c_str(), CRED_TYPE_GENERIC, 0, &entry))
      return std::unexpected(last_system_error());
    Credentials found{entry->UserName ? entry->UserName : "",
                      {entry->CredentialBlob, entry->CredentialBlob + entry->CredentialBlobSize}};
    CredFree(entry);
    return found;
  });
}

TaskHandle<base::Result<>> WindowsPlatform::delete_credentials(std::string url) {
  return background_executor().spawn([url = std::move(url)]() -> base::Result<> {
    if (CredDeleteW(target_name(url).c_str(), CRED_TYPE_GENERIC, 0)) return {};
    return std::unexpected(last_system_error());
  });
}

}  // namespace vantor
