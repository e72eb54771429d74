#pragma once

#include <span>
#include <vector>

#include "networks/validation/site.h"

// The nine rules of a topology.
namespace kelvo::validation {

inline constexpr int64_t kNoFeature = -1;

// One connected piece: a point, a polyline or a polygon.
struct Fault {
  Shape shape;
  int64_t origin = kNoFeature, destination = kNoFeature;
};

// What one rule has found at a site.
struct Verdict {
  TopologyRule rule;
  std::vector<Fault> faults;
  // The features that were checked each by itself: of what concerns them alone they have no faults but these.
  IdSet origins;
  Envelope bounds;  // of those features and the faults
};

struct RuleKind {
  TopologyRuleKind kind;
  // In plans.
  const char* name;
  // The shapes on its two sides; None for a rule with one.
  GeometryType own, other;
  void (*check)(Site& site, Verdict* verdict);
};
std::span<const RuleKind> RuleKinds();

Verdict Check(const TopologyRule& rule, Site& site);
// The class of a fault's destination.
int32_t DestinationClassOf(const TopologyRule& rule);

}  // namespace kelvo::validation
