#pragma once

#include <string_view>

#include "networks/network.h"

// The columns of a network's own tables, and those that it adds to its sources.
namespace kelvo::network {

using Column = std::string_view;

struct EndColumns {
  AssociationEnd Association::*end;
  Column source, feature, terminal, firstUnit, lastUnit;
};

inline constexpr EndColumns kFrom = {&Association::from, "FROMNETWORKSOURCEID", "FROMGLOBALID",
                                     "FROMTERMINALID",   "FROMFIRSTUNIT",       "FROMLASTUNIT"};
inline constexpr EndColumns kTo = {&Association::to, "TONETWORKSOURCEID", "TOGLOBALID",
                                   "TOTERMINALID",   "TOFIRSTUNIT",       "TOLASTUNIT"};
inline constexpr EndColumns kEnds[] = {kFrom, kTo};
inline constexpr Column kType = "ASSOCIATIONTYPE", kContentVisible = "ISCONTENTVISIBLE", kPercentAlong = "PERCENTALONG";

inline constexpr Column kSourceId = "NETWORKSOURCEID", kFeatureId = "FEATUREGLOBALID", kTerminalId = "TERMINALID";
inline constexpr std::pair<Column, String SubnetworkSource::*> kSubnetworkTexts[] = {
    {"NETWORKNAME", &SubnetworkSource::network},     {"LEVELNAME", &SubnetworkSource::level},
    {"SOURCENAME", &SubnetworkSource::source},       {"SUBNETWORKNAME", &SubnetworkSource::subnetwork},
    {"DESCRIPTION", &SubnetworkSource::description}, {"NOTES", &SubnetworkSource::notes}};

inline constexpr Column kFirstUnit = "FIRSTUNIT", kLastUnit = "LASTUNIT";

}  // namespace kelvo::network
