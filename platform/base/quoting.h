#pragma once

#include <string>
#include <string_view>

namespace kelvo {

// "name" and 'text', with inner quotes doubled; right for our grammar of SQL and for SQLite's.
std::string QuoteName(std::string_view name);
std::string QuoteText(std::string_view text);

}  // namespace kelvo
