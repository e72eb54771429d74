/*
 * Holds the table of SQL functions with the code they run, and the matcher for LIKE. The checker
 * looks up an entry by name and converts the arguments by its parameter letters; the evaluator
 * then calls its `run` with cells that are not null, which is why the code here reads them
 * unchecked. Texts are UTF-8 and are counted and cut by characters, not bytes. New texts are
 * handed to the scratch, while shortened ones are views into an argument.
 */
#include "sql/tree/functions.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "base/text.h"
#include "sql/moments.h"

namespace kelvo::sql {

namespace {

using Arguments = std::span<const Cell>;

// In UTF-8 the later bytes of a character have the form 10xxxxxx: of C3 A9 the second is one, the
// first is not.
bool IsContinuation(char c) { return (c & 0xC0) == 0x80; }

// Of a text that is not empty.
std::string_view FirstCharacter(std::string_view text) {
  // At least one byte is taken even from broken text, so loops that eat characters come to an end.
  size_t size = 1;
  while (size < text.size() && IsContinuation(text[size])) ++size;
  return text.substr(0, size);
}

std::string_view LastCharacter(std::string_view text) {
  // On an empty text this would wrap round, so callers test for that first.
  size_t start = text.size() - 1;
  while (start > 0 && IsContinuation(text[start])) --start;
  return text.substr(start);
}

// In linear time, which string_view::find does not promise.
size_t Find(std::string_view text, std::string_view wanted) {
  // An empty text is found at the start, so its POSITION is 1.
  if (wanted.empty()) return 0;
  // The data pointer of an empty view may be null, which must not reach memmem.
  const void* found = text.empty() ? nullptr : memmem(text.data(), text.size(), wanted.data(), wanted.size());
  return found ? static_cast<const char*>(found) - text.data() : text.npos;
}

template <String (*change)(std::string_view)>
Cell ChangeCase(Arguments arguments, Scratch& scratch) {
  return scratch.Keep(change(arguments[0].View()));
}

template <bool leading, bool trailing>
Cell TrimCharacters(Arguments arguments, Scratch& scratch) {
  // The second argument is a set of characters, not a word: trimming 'xy' from both ends of
  // 'yxaxy' leaves 'a'. An empty set trims nothing.
  std::string_view text = arguments[0].View();
  const auto isUnwanted = [&, unwanted = arguments[1].View()](std::string_view character) {
    const size_t found = unwanted.find(character);
    // Reports how far into the set the search had to read, as this happens again for each
    // character removed.
    if (found != unwanted.npos) scratch.Reread(found);
    return found != unwanted.npos;
  };
  while (leading && !text.empty() && isUnwanted(FirstCharacter(text))) text.remove_prefix(FirstCharacter(text).size());
  while (trailing && !text.empty() && isUnwanted(LastCharacter(text))) text.remove_suffix(LastCharacter(text).size());
  return Cell::OfText(text);
}

// Positions count from 1; those before it use up length without giving characters.
Cell Substring(Arguments arguments, Scratch&) {
  // Bounds both numbers so that start + length cannot overflow.
  constexpr int64_t kFar = int64_t{1} << 40;
  const int64_t start = std::clamp(arguments[1].i, -kFar, kFar);
  // Without a length the rest of the text is taken.
  const int64_t length = arguments.size() > 2 ? std::min(arguments[2].i, 2 * kFar) : 2 * kFar;
  if (length < 0) return {};
  const int64_t first = std::max<int64_t>(start, 1);
  std::string_view text = arguments[0].View();
  text.remove_prefix(FirstChars(text, first - 1).size());
  // For start -1 and length 4, positions -1 and 0 use up two, so -1 + 4 - 1 = 2 characters remain:
  // 'he' of 'hello'.
  return Cell::OfText(FirstChars(text, std::max<int64_t>(start + length - first, 0)));
}

Cell CharLength(Arguments arguments, Scratch&) { return Cell::OfInt(CountChars(arguments[0].View())); }

// The wanted text is the first argument. The byte offset is turned into a count of characters; 0
// means not found.
Cell Position(Arguments arguments, Scratch&) {
  const std::string_view text = arguments[1].View();
  const size_t found = Find(text, arguments[0].View());
  return Cell::OfInt(found == text.npos ? 0 : CountChars(text.substr(0, found)) + 1);
}

Cell Concat(Arguments arguments, Scratch& scratch) {
  String text;
  for (const Cell& piece : arguments) {
    // Announces the size before the text grows to it.
    scratch.Expect(text.size() + piece.size);
    text += piece.View();
  }
  return scratch.Keep(std::move(text));
}

Cell ReplaceAll(Arguments arguments, Scratch& scratch) {
  std::string_view text = arguments[0].View();
  const std::string_view what = arguments[1].View(), by = arguments[2].View();
  size_t found = what.empty() ? text.npos : Find(text, what);
  // With nothing to replace, the argument itself is returned and no text is built.
  if (found == text.npos) return arguments[0];
  String replaced;
  // Goes on behind each match in the old text and never searches what was put in, so replacing 'a'
  // by 'aa' ends.
  for (; found != text.npos; found = Find(text, what)) {
    scratch.Expect(replaced.size() + found + by.size());
    replaced.append(text.substr(0, found)).append(by);
    text.remove_prefix(found + what.size());
  }
  return scratch.Keep(std::move(replaced.append(text)));
}

Cell Abs(Arguments arguments, Scratch&) {
  const Cell& number = arguments[0];
  if (number.kind == Cell::Real) return Cell::OfReal(std::abs(number.r));
  // The smallest integer has no positive counterpart in 64 bits.
  if (number.i == std::numeric_limits<int64_t>::min()) ThrowOverflow();
  return Cell::OfInt(std::abs(number.i));
}

template <double (*toWhole)(double)>
Cell Whole(Arguments arguments, Scratch&) {
  // Adding 0.0 turns -0.0, the ceiling of -0.5, into plain 0.0. A real stays a real cell.
  return arguments[0].kind == Cell::Int ? arguments[0] : Cell::OfReal(toWhole(arguments[0].r) + 0.0);
}

// Halves go away from zero.
Cell ShortenInteger(int64_t number, int64_t decimals, bool round) {
  if (decimals >= 0) return Cell::OfInt(number);
  if (decimals < -18) return Cell::OfInt(0);
  // Ten is multiplied in at most 18 times, so the unit fits in 64 bits.
  int64_t unit = 1;
  for (; decimals < 0; ++decimals) unit *= 10;
  // For -1250 and -2 decimals the unit is 100, the rest -50 and the result -1200; twice 50 reaches
  // the unit, so rounding goes on to -1300.
  const int64_t rest = number % unit;
  int64_t result = number - rest;
  if (round && std::abs(rest) * 2 >= unit && __builtin_add_overflow(result, number < 0 ? -unit : unit, &result)) {
    ThrowOverflow();
  }
  return Cell::OfInt(result);
}

template <bool round>
Cell Shorten(Arguments arguments, Scratch&) {
  // 10^308 is the largest power of ten that a double can hold.
  const int64_t decimals = arguments.size() > 1 ? std::clamp<int64_t>(arguments[1].i, -308, 308) : 0;
  if (arguments[0].kind == Cell::Int) return ShortenInteger(arguments[0].i, decimals, round);
  const double unit = std::pow(10.0, static_cast<double>(std::abs(decimals)));
  // Divides by 100 instead of multiplying by 0.01, which a double cannot hold exactly.
  double scaled = decimals < 0 ? arguments[0].r / unit : arguments[0].r * unit;
  // So large a number has next to no digits left to cut and is returned unchanged, also when
  // scaling made it infinite.
  if (!(std::abs(scaled) < 1e15)) return arguments[0];
  // 1.15 lies a hair below what its writer meant: times 100 it must still reach 115.
  if (decimals > 0) scaled *= 1 + std::numeric_limits<double>::epsilon();
  const double whole = (round ? std::round(scaled) : std::trunc(scaled)) + 0.0;
  return FiniteOrNull(decimals < 0 ? whole * unit : whole / unit);
}

Cell Modulo(Arguments arguments, Scratch&) {
  const Cell &number = arguments[0], &divisor = arguments[1];
  if (number.kind == Cell::Real || divisor.kind == Cell::Real) {
    return FiniteOrNull(std::fmod(RealOf(number), RealOf(divisor)));
  }
  if (divisor.i == 0) return {};
  // The smallest integer % -1 is undefined in C++, though the rest is plainly 0. Otherwise the
  // sign follows the number: -7 and 3 give -1.
  return Cell::OfInt(divisor.i == -1 ? 0 : number.i % divisor.i);
}

Cell Power(Arguments arguments, Scratch&) { return FiniteOrNull(std::pow(RealOf(arguments[0]), RealOf(arguments[1]))); }

Cell Sign(Arguments arguments, Scratch&) {
  const double number = RealOf(arguments[0]);
  return Cell::OfInt((number > 0) - (number < 0));
}

template <double (*function)(double)>
Cell OfReal(Arguments arguments, Scratch&) {
  // Outside its domain the C function gives NaN or infinity, as for SQRT(-1) or LOG(0); the result
  // is then null.
  return FiniteOrNull(function(RealOf(arguments[0])));
}

template <int32_t Calendar::* part>
Cell Extract(Arguments arguments, Scratch&) {
  return Cell::OfInt(CalendarOf(arguments[0].i).*part);
}

// Each entry has a name, parameter letters, a result type and the code. Small letters are optional
// parameters, '+' repeats the last one, and a result of Unknown is settled by the arguments. The
// optional last text shows how the arguments are written when not as a plain list; in TRIM the
// second stands before the first.
constexpr Function kFunctions[] = {
    {"UPPER", "T", Type::Text, ChangeCase<ToUpper>},
    {"LOWER", "T", Type::Text, ChangeCase<ToLower>},
    {"TRIM BOTH", "TT", Type::Text, TrimCharacters<true, true>, "BOTH %2 FROM %1"},
    {"TRIM LEADING", "TT", Type::Text, TrimCharacters<true, false>, "LEADING %2 FROM %1"},
    {"TRIM TRAILING", "TT", Type::Text, TrimCharacters<false, true>, "TRAILING %2 FROM %1"},
    {"SUBSTRING", "TIi", Type::Text, Substring},
    {"CHAR_LENGTH", "T", Type::Integer, CharLength},
    {"CHARACTER_LENGTH", "T", Type::Integer, CharLength},
    {"POSITION", "TT", Type::Integer, Position, "%1 IN %2"},
    {"CONCAT", "AA+", Type::Text, Concat},
    {"REPLACE", "TTT", Type::Text, ReplaceAll},
    {"ABS", "N", Type::Unknown, Abs},
    {"CEILING", "N", Type::Unknown, Whole<::ceil>},
    {"FLOOR", "N", Type::Unknown, Whole<::floor>},
    {"ROUND", "Ni", Type::Unknown, Shorten<true>},
    {"TRUNCATE", "Ni", Type::Unknown, Shorten<false>},
    {"MOD", "NN", Type::Unknown, Modulo},
    {"POWER", "NN", Type::Real, Power},
    {"SIGN", "N", Type::Integer, Sign},
    {"SQRT", "N", Type::Real, OfReal<::sqrt>},
    {"EXP", "N", Type::Real, OfReal<::exp>},
    {"LOG", "N", Type::Real, OfReal<::log>},
    {"LOG10", "N", Type::Real, OfReal<::log10>},
    {"SIN", "N", Type::Real, OfReal<::sin>},
    {"COS", "N", Type::Real, OfReal<::cos>},
    {"TAN", "N", Type::Real, OfReal<::tan>},
    {"ASIN", "N", Type::Real, OfReal<::asin>},
    {"ACOS", "N", Type::Real, OfReal<::acos>},
    {"ATAN", "N", Type::Real, OfReal<::atan>},
    {"EXTRACT YEAR", "D", Type::Integer, Extract<&Calendar::year>, "YEAR FROM %1"},
    {"EXTRACT MONTH", "D", Type::Integer, Extract<&Calendar::month>, "MONTH FROM %1"},
    {"EXTRACT DAY", "D", Type::Integer, Extract<&Calendar::day>, "DAY FROM %1"},
    {"EXTRACT HOUR", "H", Type::Integer, Extract<&Calendar::hour>, "HOUR FROM %1"},
    {"EXTRACT MINUTE", "H", Type::Integer, Extract<&Calendar::minute>, "MINUTE FROM %1"},
    {"EXTRACT SECOND", "H", Type::Integer, Extract<&Calendar::second>, "SECOND FROM %1"},
};

}  // namespace

const Function* FindFunction(std::string_view name) {
  // Case does not matter. The result points into a constant table, so nodes may hold it for good.
  const auto found = std::find_if(std::begin(kFunctions), std::end(kFunctions),
                                  [&](const Function& function) { return EqualNoCase(function.name, name); });
  return found == std::end(kFunctions) ? nullptr : found;
}

// Only the last "%" is ever tried again, so many of them cost no more than one.
bool MatchesLike(std::string_view text, std::string_view pattern, std::string_view escape, Scratch& scratch) {
  // The pattern behind the last "%", and in `retry` the text from which it was last tried. For
  // 'aab' and '%ab' the first try fails at the second 'a'; the retry from 'ab' then matches.
  std::optional<std::string_view> behindWildcard;
  std::string_view retry;
  while (!text.empty() || !pattern.empty()) {
    if (!pattern.empty()) {
      // An escape at the very end has nothing to protect and counts as an ordinary character.
      const bool isEscaped = !escape.empty() && pattern.size() > escape.size() && pattern.starts_with(escape);
      if (isEscaped) pattern.remove_prefix(escape.size());
      const std::string_view wanted = FirstCharacter(pattern);
      pattern.remove_prefix(wanted.size());
      if (!isEscaped && wanted == "%") {
        // A "%" at the end takes whatever is left.
        if (pattern.empty()) return true;
        behindWildcard = pattern;
        retry = text;
        continue;
      }
      if (!text.empty() && ((!isEscaped && wanted == "_") || text.starts_with(wanted))) {
        text.remove_prefix(FirstCharacter(text).size());
        continue;
      }
    }
    // Reached on a mismatch or when the pattern ran out before the text. Without a "%" nothing can
    // be stretched, and with the text used up a later start would only have less to match.
    if (!behindWildcard || text.empty()) return false;
    // The bytes read since the last try are about to be read again.
    scratch.Reread(retry.size() - text.size());
    retry.remove_prefix(FirstCharacter(retry).size());
    text = retry;
    pattern = *behindWildcard;
  }
  return true;
}

}  // namespace kelvo::sql
