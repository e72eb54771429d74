#pragma once

#include <string_view>

#include "geodatabase/feature_mentions.h"
#include "networks/making.h"

// The classes in which a controller writes down what has to be checked (dirty areas) and what a check has found.
namespace kelvo {

// The columns of an error class. Classes and rows go by their ids, null for none.
namespace errorColumns {
inline constexpr std::string_view kRuleId = "RuleId", kRuleKind = "RuleKind",
                                  kOriginClassId = kErrorMentions[0].classId, kOriginId = kErrorMentions[0].objectId,
                                  kDestinationClassId = kErrorMentions[1].classId,
                                  kDestinationId = kErrorMentions[1].objectId, kIsException = "IsException";
}

// For DirtyAreas and the three roles of errors.
SystemClass FindingsClass(ClassRole role);

// One dirty area: the box, widened by the XY tolerance. Nothing for an empty box or a controller without dirty areas.
void MarkDirty(IWorkspace* workspace, const Control& control, Envelope box);
// The same for the old and the new shape of a row together.
void MarkDirty(IWorkspace* workspace, const Control& control, const RowChange& change);
// The same for all that the controller's members cover.
void MarkAllDirty(IWorkspace* workspace, const Control& control);

// Whether the row came, went, or has another value in that field (-1: none).
bool Changes(const RowChange& change, int field);

}  // namespace kelvo
