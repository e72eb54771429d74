/*
 * Chooses the table that a request reads, from a version name and a moment that may not suit the
 * data. With neither input the layer's own table is returned at once. Otherwise the table's
 * registration decides which inputs are dropped, with a trace line, and what is left goes to
 * OpenTableAt, either without a moment or with one. The layer itself is only read.
 */
#include "layer/versioned_table.h"

#include <algorithm>

#include "geodatabase/history.h"
#include "geodatabase/table.h"
#include "layer/graphic_feature_layer.h"
#include "module/log.h"

namespace orvane {
namespace {

// Which of the two inputs the data does not offer, and the line that says so.
struct Ignored {
  bool version = false, moment = false;
  // Null when both inputs stand. Otherwise a format whose single %s takes the layer's data source.
  const char* text = nullptr;
};

// The part after the first dot counts, in any case: "DVN.default" passes, while "DEFAULT" without
// an owner does not.
bool IsDefaultVersionName(std::string_view name) {
  const std::vector<String> parts = Split(name, ".");
  return parts.size() >= 2 && EqualNoCase(parts[1], "DEFAULT");
}

// Needs at least one input, so the last return means a moment alone. Both flags are set each time,
// because dropping an absent input changes nothing.
Ignored IgnoredWithoutHistory(bool hasVersion, bool hasMoment) {
  if (hasVersion && hasMoment) {
    return {true, true,
            "A version name and historic moment were specified for the non-versioned dataset %s - they will be "
            "ignored."};
  }
  if (hasVersion)
    return {true, true, "A version name was specified for the non-versioned dataset %s - it will be ignored."};
  return {true, true, "A historic moment was specified for the non-versioned dataset %s - it will be ignored."};
}

Ignored IgnoredInputs(const GraphicFeatureLayer& layer, std::string_view version, bool hasMoment) {
  switch (layer.source.table->Info()->registration) {
    case Registration::NotVersioned:
      return IgnoredWithoutHistory(!version.empty(), hasMoment);
    case Registration::Versioned:
      if (!hasMoment) break;
      return {false, true, "A historic moment was specified for the versioned dataset %s - it is being ignored."};
    case Registration::VersionedWithArchiving:
      // A request without a version is judged by the published one. If that is "DVN.QA", the
      // moment is dropped; if it is "DVN.DEFAULT", the moment stands.
      if (!hasMoment || IsDefaultVersionName(version.empty() ? layer.versioning.versionName : version)) break;
      return {false, true,
              "A historic moment was specified with a non-default version for versioned archiving dataset %s - it is "
              "being ignored."};
    case Registration::ArchivingOnly:
      if (version.empty()) break;
      return {true, false, "A version name was specified for the archived dataset %s - it will be ignored."};
    // Branches take a version and a moment together, so nothing is dropped.
    case Registration::BranchVersioned:
      break;
  }
  return {};
}

ComPtr<ITable> GetTableInVersionOrBranch(const GraphicFeatureLayer& layer, std::string_view version) {
  constexpr char kGetTableInVersionOrBranch[] = "VersionedTableHelper::GetTableInVersionOrBranch";
  const bool isBranched = layer.source.table->Info()->registration == Registration::BranchVersioned;
  const char* const kind = isBranched ? "branch" : "version";
  const TimedLine timer(kLogEverything, kGetTableInVersionOrBranch, LogCode::TableInVersionOrBranch,
                        "Getting table in %s: %s", kind, version);
  // Declared outside the `if` so that it still lives while the table is opened below. It stays
  // empty for the published version, which then gets the first line alone.
  std::optional<TimedLine> opening;
  if (!version.empty() && !EqualNoCase(version, layer.versioning.versionName)) {
    opening.emplace(kLogEverything, kGetTableInVersionOrBranch,
                    isBranched ? LogCode::TableOpenedInBranch : LogCode::TableOpenedInVersion,
                    "Opening table in %s using dynamic data source manager", kind);
  }
  return OpenTableAt(layer.source.table, version, -1);
}

}  // namespace

ComPtr<ITable> GetTableInVersionAndMoment(const GraphicFeatureLayer& layer, std::string_view method,
                                          std::string_view version, Moment moment) {
  if (!layer.source.table) Fail(E_POINTER);
  // Comes before any look at the registration, so a plain request leaves no trace line.
  if (version.empty() && moment < 0) return layer.source.table;

  const Ignored ignored = IgnoredInputs(layer, version, moment >= 0);
  if (ignored.text) LogTrace(method, ignored.text, layer.DataSourceTypeAndName());
  if (ignored.version) version = {};
  // For data that is not versioned, version "A.B" with moment 5 arrives here with both dropped,
  // and the call gets an empty version.
  if (ignored.moment || moment < 0) return GetTableInVersionOrBranch(layer, version);

  // From here the moment is 0 or later and the registration accepts it. A client's 0 is passed on
  // as 1, and 5 stays 5.
  const TimedLine timer(kLogEverything, "VersionedTableHelper::GetTableInMoment", LogCode::TableOpenedAtMoment,
                        "Executed method");
  // Such data has an archive of the default version alone, whichever owner the client puts before it.
  if (layer.source.table->Info()->registration == Registration::VersionedWithArchiving) version = "DVN.DEFAULT";
  // To the geodatabase 0 means now; to a client it is 1970.
  return OpenTableAt(layer.source.table, version, std::max<Moment>(moment, 1));
}

}  // namespace orvane
