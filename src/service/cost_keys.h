#pragma once

// Keys of the configured costs: of each count or extent, each id or feature of a query, and each resource of a feature.
namespace orvane {

inline constexpr char kCostOfCount[] = "costUnitsPerRequestUnit_queryCount";
inline constexpr char kCostOfObject[] = "costUnitsPerRequestOutObject_query";
inline constexpr char kCostOfFeature[] = "costUnitsPerRequestUnit_feature";
inline constexpr char kCostOfAttachment[] = "costUnitsPerRequestUnit_Attachment";
inline constexpr char kCostOfPopup[] = "costUnitsPerRequestUnit_htmlPopup";

}  // namespace orvane
