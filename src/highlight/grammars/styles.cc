// From what the library says of a stretch of text to what the program has colours for.
#include <KSyntaxHighlighting/Theme>

#include "highlight/grammars/grammars.h"

namespace highlight {

using KSyntaxHighlighting::Format;
using KSyntaxHighlighting::Theme;

namespace {

using enum TokenStyle;
constexpr std::nullopt_t plain = std::nullopt;

struct Meaning {
  Theme::TextStyle text_style;
  std::optional<TokenStyle> style;
};
/// In the order of the library.
constexpr Meaning meanings[] = {
    {Theme::Normal, plain},       {Theme::Keyword, Keyword},       {Theme::Function, plain},
    {Theme::Variable, plain},     {Theme::ControlFlow, Keyword},   {Theme::Operator, plain},
    {Theme::BuiltIn, plain},      {Theme::Extension, plain},       {Theme::Preprocessor, Meta},
    {Theme::Attribute, Meta},     {Theme::Char, String},           {Theme::SpecialChar, String},
    {Theme::String, String},      {Theme::VerbatimString, String}, {Theme::SpecialString, String},
    {Theme::Import, Meta},        {Theme::DataType, Type},         {Theme::DecVal, Number},
    {Theme::BaseN, Number},       {Theme::Float, Number},          {Theme::Constant, Keyword},
    {Theme::Comment, Comment},    {Theme::Documentation, Comment}, {Theme::Annotation, Comment},
    {Theme::CommentVar, Comment}, {Theme::RegionMarker, Comment},  {Theme::Information, Comment},
    {Theme::Warning, Comment},    {Theme::Alert, Comment},         {Theme::Error, Meta},
    {Theme::Others, plain},
};
static_assert([] {
  for (size_t i = 0; i < std::size(meanings); ++i)
    if (meanings[i].text_style != static_cast<Theme::TextStyle>(i)) return false;
  return std::size(meanings) == Theme::Others + 1;
}());

struct Special {
  Theme::TextStyle text_style;
  /// How the name of the format begins.
  const char* name;
  TokenStyle style;
};
/// Languages that use a text style for something else than its name says.
constexpr Special specials[] = {
    // Markdown
    {Theme::Function, "Header H", Heading},
    {Theme::Attribute, "Blockquote", Comment},
    {Theme::Information, "Code", String},
    {Theme::Information, "Fenced Code", String},
    {Theme::SpecialString, "List", Meta},
    {Theme::SpecialString, "Number List", Meta},
    {Theme::Comment, "Reference-Link", Meta},
    {Theme::Others, "Reference-Link", Meta},
    {Theme::Others, "Auto-Link", Meta},
    // YAML, JSON, TOML: what a value is called
    {Theme::Function, "Key", Keyword},
    {Theme::DataType, "Key", Keyword},
    {Theme::DataType, "Style_String_Key", Keyword},
    // HTML, XML
    {Theme::Others, "Attribute", Meta},
    // C++: static, const
    {Theme::Attribute, "Type Modifiers", Keyword},
    // Python: None, True
    {Theme::Variable, "Special Variable", Keyword},
    // Diff
    {Theme::String, "Removed line", Comment},
    {Theme::String, "Changed line (old)", Comment},
    {Theme::Variable, "Added line", String},
    {Theme::Variable, "Changed line (new)", String},
};

std::optional<TokenStyle> work_out(const Format& format) {
  const Theme::TextStyle text_style = format.textStyle();
  const QString name = format.name();
  for (const Special& each : specials)
    if (each.text_style == text_style && name.startsWith(each.name)) return each.style;
  // Bold and italic words of a text.
  if (text_style == Theme::Normal && (format.isBold(Theme()) || format.isItalic(Theme())))
    return Type;
  return meanings[text_style].style;
}

}  // namespace

std::optional<TokenStyle> Grammars::style_of(const Format& format) {
  const auto id = static_cast<size_t>(format.id());
  if (id >= styles_.size()) styles_.resize(id + 1);
  if (!styles_[id]) styles_[id] = work_out(format);
  return *styles_[id];
}

}  // namespace highlight
