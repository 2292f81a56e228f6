// What clients may ask about files of this machine, to show them. Links are never
// followed, and only regular files are read.
#pragma once
#include <string_view>

#include "peers/brain/requests.h"

namespace brain {

bool is_file_request(std::string_view method);
/// May take as long as the disk does.
Answer answer_file_request(std::string_view method, const json::Value& params);

}  // namespace brain
