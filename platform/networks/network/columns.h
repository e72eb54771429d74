/*
 * Names the columns of the association and subnetwork tables and ties them to the struct members
 * that they fill. Code that defines, reads or writes these tables loops over kEnds and
 * kSubnetworkTexts instead of spelling out each column. The feature and unit columns of both ends
 * are taken from kFeatureMentions, so a search for the rows that name a feature uses the same
 * names.
 */
#pragma once

#include <string_view>

#include "geodatabase/feature_mentions.h"
#include "networks/network.h"

// The columns of a network's own tables, and those that it adds to its sources.
namespace kelvo::network {

using Column = std::string_view;

// One end as a set of columns: `association.*columns.end` picks the member that belongs to them,
// so one loop serves both ends.
struct EndColumns {
  AssociationEnd Association::* end;
  Column source, feature, terminal, firstUnit, lastUnit;
};

inline constexpr EndColumns kFrom = {&Association::from, kFeatureMentions[0].source,    kFeatureMentions[0].feature,
                                     "FROMTERMINALID",   kFeatureMentions[0].firstUnit, kFeatureMentions[0].lastUnit};
inline constexpr EndColumns kTo = {&Association::to, kFeatureMentions[1].source,    kFeatureMentions[1].feature,
                                   "TOTERMINALID",   kFeatureMentions[1].firstUnit, kFeatureMentions[1].lastUnit};
inline constexpr EndColumns kEnds[] = {kFrom, kTo};
inline constexpr Column kType = "ASSOCIATIONTYPE", kContentVisible = "ISCONTENTVISIBLE", kPercentAlong = "PERCENTALONG";

inline constexpr Column kSourceId = kSubnetworkFeature.source, kFeatureId = kSubnetworkFeature.feature,
                        kTerminalId = kSubnetworkTerminal;
inline constexpr std::pair<Column, String SubnetworkSource::*> kSubnetworkTexts[] = {
    {"NETWORKNAME", &SubnetworkSource::network},     {"LEVELNAME", &SubnetworkSource::level},
    {"SOURCENAME", &SubnetworkSource::source},       {"SUBNETWORKNAME", &SubnetworkSource::subnetwork},
    {"DESCRIPTION", &SubnetworkSource::description}, {"NOTES", &SubnetworkSource::notes}};

inline constexpr Column kFirstUnit = kFirstUnitField, kLastUnit = kLastUnitField;

}  // namespace kelvo::network
