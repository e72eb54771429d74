/*
 * Fills a format string with typed arguments, in printf form ("%5d") or by number ("%1!d!").
 * FormatList cuts the string at each percent sign, lets ReadDirective or ReadNumberedDirective
 * read what follows and hands the result to AppendArgument, which renders and pads the value. The
 * kind of the argument decides which renderer runs; the letter of the directive only refines its
 * output, so a mismatched letter does not misread the argument.
 */
#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>

#include "base/text.h"

namespace kelvo {

namespace {

using Kind = FormatArgument::Kind;

// The defaults serve a bare "%1": no padding, no cut, integers in decimal and floating numbers
// through NumberText.
struct Directive {
  bool alignLeft = false, padWithZeros = false, showPlus = false;
  size_t width = 0;
  std::optional<int> precision;
  char letter = 's';
};

bool IsOneOf(char c, std::string_view set) { return set.find(c) != set.npos; }

bool Skip(std::string_view* text, std::string_view prefix) {
  if (!text->starts_with(prefix)) return false;
  text->remove_prefix(prefix.size());
  return true;
}

// The cap keeps a long run of digits from overflowing and bounds later padding: "12345" goes 1,
// 12, 123, 999, 999. Without a digit the result is 0, so "%.s" has precision 0.
int ReadDigits(std::string_view* text) {
  constexpr int kLargest = 999;
  int value = 0;
  for (; !text->empty() && text->front() >= '0' && text->front() <= '9'; text->remove_prefix(1)) {
    value = std::min(value * 10 + (text->front() - '0'), kLargest);
  }
  return value;
}

// What follows the percent sign of a printf form; `text` moves on only when it is one.
std::optional<Directive> ReadDirective(std::string_view* text) {
  std::string_view rest = *text;
  Directive directive;
  // A leading zero is taken as a flag here, so "%08x" leaves just the 8 for the width.
  for (; !rest.empty() && IsOneOf(rest.front(), "-0+"); rest.remove_prefix(1)) {
    directive.alignLeft |= rest.front() == '-';
    directive.padWithZeros |= rest.front() == '0';
    directive.showPlus |= rest.front() == '+';
  }
  directive.width = ReadDigits(&rest);
  if (Skip(&rest, ".")) directive.precision = ReadDigits(&rest);
  // Longer prefixes come before their own beginnings: with "l" tried first, "%lld" would leave
  // "ld" and be no directive. The size itself is dropped, as the argument brings its own.
  for (const std::string_view size : {"I64", "I32", "ll", "l", "h", "z"}) {
    if (Skip(&rest, size)) break;
  }
  if (rest.empty() || !IsOneOf(rest.front(), "sSdiuxXfegc")) return std::nullopt;
  directive.letter = rest.front();
  *text = rest.substr(1);
  return directive;
}

// The "!d!" that may follow the number of an argument.
Directive ReadNumberedDirective(std::string_view* text) {
  std::string_view rest = *text;
  // Without a complete "!...!" the text stays where it was, so "%1!" prints the argument and then
  // the exclamation mark.
  if (!Skip(&rest, "!")) return {};
  const std::optional<Directive> directive = ReadDirective(&rest);
  if (!directive || !Skip(&rest, "!")) return {};
  *text = rest;
  return *directive;
}

String FloatingText(double number, const Directive& directive) {
  // Only "f", "e" and a "g" with precision go on to to_chars; a number under "%d" or "%s" takes
  // the NumberText path too.
  const bool shortest = directive.letter == 'g' ? !directive.precision : !IsOneOf(directive.letter, "fe");
  if (shortest || !std::isfinite(number)) return NumberText(number);
  const auto format = directive.letter == 'f'   ? std::chars_format::fixed
                      : directive.letter == 'e' ? std::chars_format::scientific
                                                : std::chars_format::general;
  const int precision = directive.precision.value_or(6);
  // The largest double has 309 digits before the point; sign and point make 311, and the precision
  // is added for the digits behind it.
  constexpr size_t kLongestWholePart = 312;
  String text(kLongestWholePart + precision, '\0');
  text.resize(std::to_chars(text.data(), text.data() + text.size(), number, format, precision).ptr - text.data());
  return text;
}

// Hexadecimal shows the two's complement in the argument's own width, counted in bytes: -1 with
// width 4 shifts the mask by 32 and gives ffffffff. The width must be 1 to 8 there, since a shift
// by 64 is undefined.
String IntegerText(const FormatArgument& argument, const Directive& directive) {
  auto bits = static_cast<uint64_t>(argument.integer);
  if (!IsOneOf(directive.letter, "xX")) {
    return argument.kind == Kind::natural ? std::to_string(bits) : std::to_string(argument.integer);
  }
  // A negative HRESULT has eight digits, not sixteen.
  bits &= ~uint64_t{0} >> (64 - 8 * argument.width);
  char buffer[16];
  const std::string_view digits(buffer, std::to_chars(buffer, std::end(buffer), bits, 16).ptr);
  return directive.letter == 'X' ? ToUpper(digits) : String(digits);
}

String ArgumentText(const FormatArgument& argument, const Directive& directive) {
  if (argument.kind == Kind::guid) return GuidText(*argument.guid);
  if (argument.kind == Kind::text) {
    // Precision cuts text under "s" alone; "%.3S" leaves it whole.
    const bool cut = directive.precision && directive.letter == 's';
    return String(cut ? FirstChars(argument.text, *directive.precision) : argument.text);
  }
  String text =
      argument.kind == Kind::number ? FloatingText(argument.number, directive) : IntegerText(argument, directive);
  if (directive.showPlus && text.front() != '-') text.insert(0, "+");
  return text;
}

void AppendArgument(const FormatArgument& argument, const Directive& directive, String* result) {
  String text = ArgumentText(argument, directive);
  // The minimum keeps the unsigned subtraction from wrapping when the text is longer than the
  // width.
  const size_t missing = directive.width == 0 ? 0 : directive.width - std::min(directive.width, CountChars(text));
  if (directive.alignLeft) {
    text.append(missing, ' ');
  } else if (directive.padWithZeros) {
    // Zeros go behind the sign: -42 under "%05d" lacks two characters and becomes -0042.
    text.insert(text.starts_with('-') || text.starts_with('+') ? 1 : 0, missing, '0');
  } else {
    text.insert(0, missing, ' ');
  }
  *result += text;
}

}  // namespace

String FormatList(std::string_view format, std::span<const FormatArgument> arguments) {
  String result;
  const auto append = [&](size_t index, const Directive& directive) {
    if (index < arguments.size()) AppendArgument(arguments[index], directive, &result);
  };
  // `format` shrinks from the front and results go elsewhere, so percent signs inside an argument
  // are not expanded.
  for (size_t next = 0, percent; (percent = format.find('%')) != format.npos;) {
    result += format.substr(0, percent);
    format.remove_prefix(percent + 1);
    // The printf form is tried first, so "%1d" is a width of 1 and not argument 1. "%1!d!" fails
    // at the "!" with `format` unmoved and is then read as a number.
    if (const std::optional<Directive> directive = ReadDirective(&format)) {
      append(next++, *directive);
    } else if (!format.empty() && format.front() >= '1' && format.front() <= '9') {
      // The first digit is 1 to 9, so the number is at least 1 and the subtraction cannot wrap.
      // Numbered arguments leave `next` alone.
      const size_t index = ReadDigits(&format) - 1;
      append(index, ReadNumberedDirective(&format));
    } else {
      Skip(&format, "%");
      result += '%';
    }
  }
  result += format;
  return result;
}

}  // namespace kelvo
