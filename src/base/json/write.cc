/*
 * Turns a value tree into JSON text by recursion, appending everything to one string. The type
 * held decides the form; arrays and objects share one routine for brackets, commas and line
 * breaks, which calls back for each item. The compact and the indented form differ only in a flag.
 */
#include "base/json/write.h"

#include <fmt/format.h>

#include <cmath>
#include <iterator>

#include "base/json/plain_text.h"

namespace json {
namespace {

class Writer {
 public:
  explicit Writer(bool indented) : indented_(indented) {}

  void value(const Value& value) {
    if (const std::string* text = value.string()) {
      string(*text);
    } else if (const Array* elements = value.array()) {
      // The parameter hides the method of the same name, hence "this->".
      list('[', ']', *elements, [&](const Value& element) { this->value(element); });
    } else if (const Object* members = value.object()) {
      list('{', '}', *members, [&](const Member& member) {
        string(member.key);
        out += indented_ ? ": " : ":";
        this->value(member.value);
      });
    } else if (auto truth = value.boolean()) {
      out += *truth ? "true" : "false";
    } else {
      number(value);
    }
  }

  std::string out;

 private:
  void number(const Value& value) {
    // The order matters: f64() accepts integers too, so asking it first would round large ones and
    // write 5 as "5.0". What i64() catches here is negative.
    if (auto natural = value.u64()) {
      fmt::format_to(std::back_inserter(out), "{}", *natural);
    } else if (auto integer = value.i64()) {
      fmt::format_to(std::back_inserter(out), "{}", *integer);
    } else if (auto real = value.f64(); real && std::isfinite(*real)) {
      std::string digits = fmt::format("{}", *real);
      out += digits;
      // Read back it must be a floating number again.
      if (digits.find_first_of(".e") == std::string::npos) out += ".0";
    } else {
      // Null ends up here, and so do NaN and the infinities, for which JSON has no notation.
      out += "null";
    }
  }

  void string(std::string_view text) {
    static constexpr std::string_view special = "\"\\\b\f\n\r\t";
    static constexpr std::string_view letters = "\"\\bfnrt";
    out += '"';
    while (true) {
      // Copies a whole run of plain bytes at once; only the byte that ends the run is escaped.
      const size_t plain = count_plain(text);
      out.append(text.substr(0, plain));
      if (plain == text.size()) break;
      const char c = text[plain];
      text.remove_prefix(plain + 1);
      // Both strings run in parallel: a line feed is at index 4 of the first, and the second has
      // "n" there.
      if (size_t index = special.find(c); index != std::string_view::npos) {
        out += '\\';
        out += letters[index];
      } else {
        fmt::format_to(std::back_inserter(out), "\\u{:04x}", static_cast<int>(c));
      }
    }
    out += '"';
  }

  template <class Items, class Write>
  void list(char open, char close, const Items& items, Write write_item) {
    out += open;
    ++level_;
    bool first = true;
    for (const auto& item : items) {
      if (!first) out += ',';
      first = false;
      new_line();
      write_item(item);
    }
    // Lowered before the last line break, so that the closing bracket aligns with the line that
    // opened it. An empty list gets no break and stays "[]".
    --level_;
    if (!first) new_line();
    out += close;
  }

  void new_line() {
    if (!indented_) return;
    out += '\n';
    out.append(2 * level_, ' ');
  }

  bool indented_;
  size_t level_ = 0;
};

std::string write(const Value& value, bool indented) {
  Writer writer(indented);
  writer.value(value);
  // A member is not moved implicitly on return; without the move the whole text would be copied.
  return std::move(writer.out);
}

}  // namespace

std::string write(const Value& value) {
  return write(value, false);
}
std::string write_indented(const Value& value) {
  return write(value, true);
}

}  // namespace json
