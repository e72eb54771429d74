#include "base/errors.h"

#include <algorithm>

namespace kelvo {
namespace {

// A name or a text may be empty.
struct ErrorRow {
  HRESULT code;
  std::string_view name, text;
};

// The service's own codes are among them.
constexpr ErrorRow kRows[] = {
#include "base/error_rows.inc"
};

ErrorRow RowOf(HRESULT code) {
  const auto found = std::ranges::find(kRows, code, &ErrorRow::code);
  return found == std::end(kRows) ? ErrorRow{} : *found;
}

}  // namespace

String ErrorText(HRESULT code) { return String(RowOf(code).text); }

std::string_view ErrorName(HRESULT code) {
  const std::string_view name = RowOf(code).name;
  return name.empty() ? "Unknown or new error" : name;
}

}  // namespace kelvo
