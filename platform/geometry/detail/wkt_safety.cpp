/*
 * Scans a WKT text for values that would make PROJ open files, and returns the first objection or
 * an empty string. FindDanger keeps a stack of open nodes and hands each value to
 * FindDangerOfValue, which tells from the keyword and the first value whether it holds a PROJ text
 * or a list of grids. Grid names end up at IsInstalled, which asks PROJ itself.
 */
#include "geometry/detail/wkt_safety.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "base/text.h"
#include "geometry/detail/proj_context.h"

namespace kelvo::geo {
namespace {

constexpr char kForbidden[] = "A spatial reference must not name files or PROJ strings.";

// The parameters of a PROJ text that cannot name a file; those that name grids are judged by these.
constexpr std::string_view kHarmlessParameters[] = {
    "a",     "alpha",     "axis",   "b",     "datum",  "ellps",   "es",     "f",        "gamma",   "h",
    "k",     "k_0",       "lat_0",  "lat_1", "lat_2",  "lat_3",   "lat_ts", "lon_0",    "lon_1",   "lon_2",
    "lon_3", "lon_wrap",  "lonc",   "m",     "n",      "no_defs", "no_off", "no_rot",   "no_uoff", "over",
    "pm",    "r",         "r_a",    "rf",    "south",  "sweep",   "title",  "to_meter", "towgs84", "type",
    "units", "vto_meter", "vunits", "w",     "wktext", "x_0",     "y_0",    "zone"};

// The name is pasted into a PROJ text, so its characters are checked first: a space could add a
// parameter, a slash a path. Both kinds of shift are tried because the name does not tell which
// one the grid serves.
bool IsInstalled(const String& grid) {
  const auto isPlain = [](unsigned char c) { return std::isalnum(c) || c == '_' || c == '-' || c == '.'; };
  if (grid.empty() || grid.front() == '.' || !std::ranges::all_of(grid, isPlain)) return false;
  // PROJ's own question for a grid writes to the console.
  return Pj(proj_create(ProjContext(), ("+proj=hgridshift +grids=" + grid).c_str())) ||
         Pj(proj_create(ProjContext(), ("+proj=vgridshift +grids=" + grid).c_str()));
}

// One that is marked as optional may be missing.
String FindDangerOfGrids(std::string_view list) {
  for (const String& item : Split(list, ",", true, false)) {
    const bool isOptional = item.starts_with('@');
    // The flag counts as 0 or 1 characters, so "@null" becomes "null".
    const String name = item.substr(isOptional);
    if (name == "null" || IsInstalled(name)) continue;
    // Comes before the question of being optional, so a path is refused even behind "@".
    if (name.empty() || name.find_first_of("/\\~:") != name.npos) return kForbidden;
    if (!isOptional) return Format("The grid '%s' of the spatial reference is not installed.", name);
  }
  return {};
}

// Of "+proj=merc +nadgrids=@null +no_defs".
String FindDangerOfProjText(std::string_view text) {
  for (const String& item : Split(text, " \t\r\n")) {
    const auto [key, value] = SplitOnce(std::string_view(item).substr(item.starts_with('+')), '=');
    const String name = ToLower(key);
    if (name == "nadgrids" || name == "geoidgrids") {
      if (String danger = FindDangerOfGrids(value); !danger.empty()) return danger;
    } else if (name == "proj" ? EqualNoCase(value, "pipeline") : !std::ranges::count(kHarmlessParameters, name)) {
      return kForbidden;
    }
  }
  return {};
}

// One node of the text: KEYWORD["first", "second", ...].
struct Node {
  String keyword, first;
  int values = 0;
};

// `node.values` counts the values before this one, so 1 means the second. In EXTENSION["PROJ4",
// "+proj=merc +nadgrids=@null"] the second value is therefore read as a PROJ text, and passes.
String FindDangerOfValue(const Node& node, std::string_view value) {
  constexpr std::string_view kProjText = "PROJ CRS string:";
  const bool isSecond = node.values == 1;
  if (isSecond && (node.keyword == "PARAMETERFILE" || EqualNoCase(node.first, "PROJ4_GRIDS"))) {
    return FindDangerOfGrids(value);
  }
  if (isSecond && EqualNoCase(node.first, "PROJ4")) return FindDangerOfProjText(value);
  if (StartsWithNoCase(value, kProjText)) return FindDangerOfProjText(value.substr(kProjText.size()));
  // Methods of PROJ's own, and a file in place of a geoid. Any other name may begin with the word.
  const bool isMethod = node.keyword == "METHOD" || node.keyword == "PROJECTION" || node.keyword == "GEOIDMODEL";
  const bool namesProj = StartsWithNoCase(value, "PROJ ") || StartsWithNoCase(value, "PROJ-based");
  // "PROJ-based" is refused in every node, "PROJ " only where a method or geoid is named. Either
  // prefix guarantees a fifth character.
  if (namesProj && (isMethod || value[4] == '-')) return kForbidden;
  const String upper = ToUpper(value);
  if (upper.find("PROJ=") != upper.npos || upper.find("INIT=") != upper.npos) return FindDangerOfProjText(value);
  // Also matches the end of "nadgrids=". The position comes from the upper-case copy, so ToUpper
  // must keep the length.
  if (const size_t grids = upper.find("GRIDS="); grids != upper.npos) {
    return FindDangerOfGrids(SplitOnce(value.substr(grids + 6), ' ').first);
  }
  return {};
}

}  // namespace

String FindDanger(std::string_view wkt) {
  // The first node stands for the text itself and is never popped, so back() stays valid with
  // surplus closing brackets.
  std::vector<Node> nodes(1);
  String token;
  bool isQuoted = false;
  for (const char c : wkt) {
    // A doubled quote inside a text switches twice, so brackets and commas after it still count as
    // quoted.
    if (c == '"') isQuoted = !isQuoted;
    if (isQuoted || !std::strchr("[](),", c)) {
      if (c != '"') token += c;
      continue;
    }
    const String value(Trim(std::exchange(token, {})));
    if (c == '[' || c == '(') {
      nodes.push_back({ToUpper(value), {}, 0});
      continue;
    }
    Node& node = nodes.back();
    // Empty after a nested node, whose closing bracket has used up the token; such nodes do not
    // count as values.
    if (!value.empty()) {
      if (String danger = FindDangerOfValue(node, value); !danger.empty()) return danger;
      if (node.values++ == 0) node.first = value;
    }
    if (c != ',' && nodes.size() > 1) nodes.pop_back();
  }
  return {};
}

}  // namespace kelvo::geo
