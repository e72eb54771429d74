#pragma once

#include <initializer_list>
#include <string_view>
#include <utility>
#include <vector>

#include "base/sqlite.h"
#include "com/date.h"

// The code of this folder is mostly short runs of SQL, so its failures are thrown, up to the next `Guarded`.
namespace kelvo::history {

// An image that has not ended carries this as h_to; $LIVE in SQL.
inline constexpr Moment kLive = INT64_MAX;
// Later than every edit.
inline constexpr Moment kPresent = kLive - 1;

using Placeholders = std::initializer_list<std::pair<std::string_view, std::string_view>>;
// Replaces each $name. What is put in is not looked at again, so a name of the user's may hold anything.
String Fill(std::string_view sql, Placeholders values, Placeholders more = {});

// The quoted words that follow `start` in the SQL, each after a comma, with their quotes.
std::vector<String> WordsAfter(std::string_view sql, std::string_view start);

}  // namespace kelvo::history
