// The program that runs in each terminal while it is measured. Every key does something that a
// watcher of the screen can see.
#pragma once
#include <cstdint>
#include <string>

namespace bench {

// What the upper left corner of the terminal shows.
inline constexpr uint32_t ready_color = 0xFF00FF;
inline constexpr uint32_t answer_color = 0x00FFFF;
inline constexpr uint32_t done_color = 0x00FF00;

/// x changes between the first two colours. p, c and u print the file of that name in `folder`,
/// and then show the third. Ends with its terminal.
int run_inside(const std::string& folder);

/// A block of that colour, for programs and shell prompts.
std::string color_block(uint32_t color);

}  // namespace bench
