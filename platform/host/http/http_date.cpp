/*
 * Converts between a Moment in milliseconds and the date text of HTTP, which knows whole seconds
 * only.
 */
#include "host/http/http_date.h"

#include <ctime>

namespace kelvo {
namespace {

constexpr char kForm[] = "%a, %d %b %Y %H:%M:%S GMT";

}  // namespace

String HttpDate(Moment moment) {
  const std::time_t seconds = moment / 1000;
  std::tm fields{};
  char text[40];
  return {text, std::strftime(text, sizeof text, kForm, gmtime_r(&seconds, &fields))};
}

std::optional<Moment> ParseHttpDate(std::string_view text) {
  std::tm fields{};
  if (!strptime(String(text).c_str(), kForm, &fields)) return std::nullopt;
  // timegm takes the fields as UTC; mktime would shift them by the local zone.
  return Moment{timegm(&fields)} * 1000;
}

}  // namespace kelvo
