#pragma once

#include <string_view>

#include "geodatabase/controllers.h"

namespace kelvo {

// The columns by which a row of a network's own tables names a feature: its source, its global id, and perhaps some of
// its units.
struct FeatureMention {
  ClassRole role;
  std::string_view source, feature;
  std::string_view firstUnit = {}, lastUnit = {};
};

// Of a subnetwork's source: no feature is one twice at the same terminal.
inline constexpr FeatureMention kSubnetworkFeature = {ClassRole::Subnetworks, "NETWORKSOURCEID", "FEATUREGLOBALID"};
inline constexpr std::string_view kSubnetworkTerminal = "TERMINALID";

inline constexpr FeatureMention kFeatureMentions[] = {
    {ClassRole::Associations, "FROMNETWORKSOURCEID", "FROMGLOBALID", "FROMFIRSTUNIT", "FROMLASTUNIT"},
    {ClassRole::Associations, "TONETWORKSOURCEID", "TOGLOBALID", "TOFIRSTUNIT", "TOLASTUNIT"},
    kSubnetworkFeature};

// Those by which the other classes of a fabric name its records.
inline constexpr std::string_view kRecordMentions[] = {"CreatedByRecord", "RetiredByRecord"};

// Those by which an error names a row: its class and its object id.
struct RowMention {
  std::string_view classId, objectId;
};

inline constexpr RowMention kErrorMentions[] = {
    {"OriginClassId", "OriginId"}, {"DestinationClassId", "DestinationId"}, {"FeatureClassID", "FeatureObjectID"}};

// And its global id, in the error tables of attribute rules.
inline constexpr std::string_view kErrorFeature = "FeatureGlobalID";

// Those in which a feature has its units.
inline constexpr std::string_view kFirstUnitField = "FIRSTUNIT", kLastUnitField = "LASTUNIT";

}  // namespace kelvo
