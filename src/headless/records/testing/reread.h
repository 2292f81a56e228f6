// For tests of records: what a text reads as, written again, or the error.
#pragma once
#include <gtest/gtest.h>

#include <initializer_list>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace headless {

struct Reread {
  Reread(std::string text, std::nullptr_t) : text(text), result(text) {}
  Reread(std::string text, std::string result) : text(std::move(text)), result(std::move(result)) {}

  std::string text;
  std::string result;
};

template <class Record>
void expect_reread(std::initializer_list<Reread> cases) {
  for (const Reread& c : cases) {
    base::Result<Record> record = json::from_text<Record>(c.text);
    std::string result = record ? json::to_text(*record) : record.error().text;
    // Where in the text is the reader's own matter.
    if (!record) result = result.substr(0, result.rfind(" at line "));
    EXPECT_EQ(result, c.result) << c.text;
  }
}

}  // namespace headless
