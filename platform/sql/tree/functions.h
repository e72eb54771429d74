#pragma once

#include <span>
#include <string_view>

#include "sql/tree/values.h"

// The functions that an expression may call.
namespace kelvo::sql {

// A function whose result is null as soon as an argument is.
struct Function {
  // One that no word can spell is reached through its own syntax only: "EXTRACT YEAR".
  std::string_view name;
  // A letter for each: T text, A anything as text, I whole number, N number, D with a day, H with a time of day.
  // Small letters may be left out; "+" repeats the letter before it.
  std::string_view parameters;
  // Unknown: whole when the N arguments are, else real.
  Type result;
  Cell (*run)(std::span<const Cell> arguments, Scratch& scratch);
  // What stands between the parentheses, "%1" for an argument; null for a list with commas.
  const char* syntax = nullptr;
};

// Null when there is none of that name.
const Function* FindFunction(std::string_view name);

// `escape` is one character or empty. Minds case; "_" is one code point.
bool MatchesLike(std::string_view text, std::string_view pattern, std::string_view escape, Scratch& scratch);

}  // namespace kelvo::sql
