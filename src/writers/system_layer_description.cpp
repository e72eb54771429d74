/*
 * Cuts the full description of a layer down to what a system layer shows. Two lists name the
 * members to keep, one for the description and one for the query capabilities nested in it. Keep
 * copies the listed members that the full description has, in the order of the list, and gives
 * some a fixed value instead. AsSystemLayerDescription applies it to both levels and puts the
 * shortened capabilities into the shortened description.
 */
#include "writers/system_layer_description.h"

#include <span>

namespace orvane {
namespace {

// A member of the full description, where that has it; with a value of its own, that in its place.
struct Kept {
  // Not explicit, so that a bare key in the lists below becomes a member without a value of its
  // own. A pair in braces gives both.
  Kept(const char* key, Variant value = {}) : key(key), value(std::move(value)) {}

  // Not a copy: it points to the literal in the list.
  const char* key;
  Variant value;
};

// Used three times: to hold its place among the members, to read the full object and to put the
// short one.
constexpr char kSystemQueryCapabilities[] = "advancedQueryCapabilities";

// clang-format off
const Kept kMembers[] = {
    "currentVersion", "cimVersion", "id", "name", "definitionQuery", {"type", "Table"}, "parentLayer", "subLayerIds",
    "defaultVisibility", "minScale", "maxScale", "geometryType", "description", "copyrightText", "editorTrackingInfo",
    "ownershipBasedAccessControlForFeatures", "syncCanReturnChanges", "relationships", "isDataVersioned",
    "isCoGoEnabled", "modelName", "supportsRollbackOnFailureParameter", "archivingInfo",
    {"supportsStatistics", false}, {"supportsExceedsLimitStatistics", false}, {"supportsAdvancedQueries", false},
    "supportsValidateSQL", "supportsCoordinatesQuantization", "supportsQuantizationEditMode", "supportsCalculate",
    "supportsASyncCalculate", "supportsDatumTransformation", kSystemQueryCapabilities, "hasLastEditTime",
    "advancedEditingCapabilities", "supportsAppend", "supportedAppendFormats", "extent", {"drawingInfo", nullptr},
    "hasM", "hasZ", "enableZDefaults", "zDefault", "allowUpdateWithoutMValues", "allowGeometryUpdates",
    "allowTrueCurvesUpdates", "onlyAllowTrueCurveUpdatesByTrueCurveClients", "hasAttachments",
    "supportsAttachmentsByUploadId", "supportsAttachmentsResizing", "supportsApplyEditsWithGlobalIds",
    "supportsOidReservation", "objectIdField", "globalIdField", "displayField", "typeIdField", "subtypeField",
    "defaultSubtypeCode", "fields", "indexes", "datesInUnknownTimezone", "dateFieldsTimeReference",
    "preferredTimeReference", "supportedSpatialRelationships", "types", "templates", "hasContingentValuesDefinition",
    "subtypes", "maxRecordCount", "supportedTrueCurvePbfFeatureEncodings", "supportedQueryFormats",
    "supportedExportFormats", {"useStandardizedQueries", false}, "capabilities",
};

// A fixed false takes back what the full description may claim: a "supportsStatistics" of true
// comes out as false. Where the full one lacks the member, false is not added either.
const Kept kQueryMembers[] = {
    "supportsPagination", {"supportsQueryWithDistance", false}, {"supportsReturningQueryExtent", false},
    {"supportsStatistics", false}, {"supportsPercentileStatistics", false}, {"supportsHavingClause", false},
    "supportsOrderBy", "supportsDistinct", "supportsCountDistinct", "supportsAdvancedQueryRelated",
    "supportsQueryRelatedPagination", "supportsQueryAttachments", "supportsQueryAttachmentsWithReturnUrl",
    "supportsQueryAttachmentOrderByFields", "supportsSqlExpression", "supportedMultipatchOptions",
    "supportsQueryWithDatumTransformation", {"supportsQueryAnalytic", false}, "supportsUseEstimateForExceedsLimit",
    "supportsQueryWithCacheHint", "supportsMaxRecordCountFactor",
};
// clang-format on

ComPtr<IJSONObject> Keep(IJSONObject* full, std::span<const Kept> members) {
  ComPtr<IJSONObject> kept = MakeJSONObject();
  for (const Kept& member : members) {
    // An empty variant has two meanings here. From the full description it says that the member is
    // missing, and in the list that there is no fixed value. So a "type" of "Feature Layer"
    // becomes "Table", and a "name" is copied.
    if (const Variant value = full->GetVariant(member.key); value.Type() != VT_EMPTY)
      kept->Put(member.key, member.value.Type() == VT_EMPTY ? value : member.value);
  }
  return kept;
}

}  // namespace

ComPtr<IJSONObject> AsSystemLayerDescription(IJSONObject* full, const TableInfo& table) {
  // Changes the caller's object, and must come before Keep, which would pass over the member if it
  // were not there. It is true as soon as the table has one field group.
  full->Put("hasContingentValuesDefinition", !table.fieldGroups.empty());
  ComPtr<IJSONObject> description = Keep(full, kMembers);
  // Takes the place of the full capabilities that the first Keep has copied. The full description
  // must have this object, since there is no fallback for it.
  description->Put(kSystemQueryCapabilities,
                   Keep(Member<ComPtr<IJSONObject>>(full, kSystemQueryCapabilities).value(), kQueryMembers));
  return description;
}

}  // namespace orvane
