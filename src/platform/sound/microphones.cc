/*
 * Finds the devices that can record by asking ALSA for the sound cards one after another, and each
 * card for its devices. Microphones::list() walks the cards, add_microphones() opens one and walks
 * its devices, and recorder_name() sorts out those that only play. A card that can't be opened or
 * described is left out, but a failure to get to the next card ends the list with an error.
 */
#include "platform/sound/microphones.h"

#include <alsa/asoundlib.h>
#include <fmt/format.h>

#include <memory>
#include <optional>

#include "base/trim.h"
#include "base/utf8.h"
#include "platform/sound/alsa_error.h"
#include "platform/sound/quiet_alsa.h"

namespace platform {

using base::Result;

namespace {

constinit Microphones real_microphones;

std::string readable(const char* name) {
  const std::string whole = base::repair_utf8(name);
  return std::string(base::trim(whole));
}

struct CloseCard {
  void operator()(snd_ctl_t* card) const { snd_ctl_close(card); }
};

/// The name of one of the card's devices; none where it doesn't record.
std::optional<std::string> recorder_name(snd_ctl_t* card, unsigned device) {
  snd_pcm_info_t* info = nullptr;
  snd_pcm_info_alloca(&info);
  snd_pcm_info_set_device(info, device);
  snd_pcm_info_set_subdevice(info, 0);
  snd_pcm_info_set_stream(info, SND_PCM_STREAM_CAPTURE);
  // A device without a recording side answers with an error, which is how those that only play
  // drop out.
  if (snd_ctl_pcm_info(card, info) < 0) return std::nullopt;
  return readable(snd_pcm_info_get_name(info));
}

void add_microphones(int number, std::vector<Microphone>& found) {
  snd_ctl_t* opened = nullptr;
  if (snd_ctl_open(&opened, fmt::format("hw:{}", number).c_str(), SND_CTL_NONBLOCK) < 0) return;
  std::unique_ptr<snd_ctl_t, CloseCard> card(opened);
  snd_ctl_card_info_t* info = nullptr;
  snd_ctl_card_info_alloca(&info);
  if (snd_ctl_card_info(opened, info) < 0) return;
  const std::string card_name = readable(snd_ctl_card_info_get_name(info));
  // -1 asks for the first device, and ALSA gives -1 again after the last.
  for (int device = -1; snd_ctl_pcm_next_device(opened, &device) == 0 && device >= 0;) {
    auto name = recorder_name(opened, static_cast<unsigned>(device));
    if (!name) continue;
    // A laptop's card has several, and two headsets each have a "USB Audio".
    if (card_name.empty() || name->empty()) {
      *name = card_name + *name;
    } else if (*name != card_name) {
      *name = fmt::format("{}, {}", card_name, *name);
    }
    // Still empty only where card and device both have no name.
    if (name->empty()) continue;
    // With plughw, ALSA converts rate, format and channels where the device itself can't deliver
    // what is asked.
    found.push_back({*std::move(name),
                     fmt::format("plughw:CARD={},DEV={}", snd_ctl_card_info_get_id(info), device)});
  }
}

}  // namespace

constinit std::atomic<Microphones*> Microphones::in_force = &real_microphones;

Result<std::vector<Microphone>> Microphones::list() {
  quiet_alsa();
  std::vector<Microphone> found;
  int card = -1;
  while (true) {
    if (int failed = snd_card_next(&card); failed < 0) return alsa_error(failed, "sound cards");
    if (card < 0) return found;
    add_microphones(card, found);
  }
}

}  // namespace platform
