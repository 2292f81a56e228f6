// What kind of file it is: by its name, and then by how it begins.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace corvel {

enum class FileClass : uint8_t { Unknown, Text, Markdown, SvgSource, Image, Video, Binary };

/// Upper and lower case count the same in an ending, but not in a whole name.
FileClass class_by_name(std::string_view path);
/// Names mislead. A text stays one whatever it begins with: only bytes that no text has make a
/// file something else.
FileClass classify_content(FileClass by_name, std::string_view start);

/// "512 bytes", "4.2 KiB (4321 bytes)"
std::string format_file_size(uint64_t size);

}  // namespace corvel
