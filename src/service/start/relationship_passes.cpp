/*
 * Decides which relations of the registered layers and tables are served. ScrutinizeRelations
 * passes every relation to OpenServedRelationship, which gives the opened relationship class or
 * null; those with a class are kept in the layer's list and entered in the service's
 * relationships. Whether a relation stays depends on which layers are registered, so the registry
 * must be complete before this runs.
 */
#include "geodatabase/workspace.h"
#include "module/log.h"
#include "service/start/steps.h"

namespace orvane {
namespace {

constexpr char kScrutinizeRelations[] = "GraphicOrvane::ScrutinizeRelations";

// Null, with the reason in the log, for a relation that clients could not follow.
ComPtr<IRelationshipClass> OpenServedRelationship(const OrvaneLayers& layers, const GraphicFeatureLayer& layer,
                                                  const RelateInfo& relation) {
  const String label = layer.DataSourceTypeAndName();
  if (relation.relatedId < 0) {
    LogTrace(kScrutinizeRelations,
             "RelateInfo (Name: %s ID: %d) of %s is related to an unsupported Layer/ Table; it is being ignored.",
             relation.name, relation.id, label);
    return nullptr;
  }
  const GraphicFeatureLayer* related = layers.GetLayer(relation.relatedId);
  if (!related) {
    LogTrace(kScrutinizeRelations,
             "RelateInfo (Name: %s ID: %d) of %s is related with Layer/ Table with ID: %d. The related Layer/ Table is "
             "not in Feature Service; it is being ignored.",
             relation.name, relation.id, label, relation.relatedId);
    return nullptr;
  }
  const auto relationship = query<IRelationshipClass>(layer.source.workspace->FindDataset(relation.className));
  // Also covers a dataset that is missing or is no relationship class, as the query then gives
  // null.
  if (!relationship) {
    LogTrace(kScrutinizeRelations,
             "RelateInfo (Name: %s ID: %d, RelationshipClassName: %s) of %s is shown as related to %s. Could not open "
             "the RelationshipClass, ignoring the relations.",
             relation.name, relation.id, relation.className, label, related->DataSourceTypeAndName());
    return nullptr;
  }
  // A relationship that is itself a table keeps rows of its own, as many-to-many and attributed
  // ones do. Clients need these rows to follow it, so that table must be served as well as both
  // ends.
  if (query<ITable>(relationship) && !layers.GetLayer(relation.tableId)) {
    LogTrace(kScrutinizeRelations,
             "RelateInfo (Name: %s ID: %d) is %s relationship. However, relationship table is not a part of Feature "
             "Service; it is being ignored.",
             relation.name, relation.id,
             relation.cardinality == Cardinality::ManyToMany ? "a many to many" : "an attributed");
    return nullptr;
  }
  LogTrace(kScrutinizeRelations,
           "RelateInfo (Name: %s ID: %d, RelationshipClassName: %s) of %s with %s is added to the former's metadata.",
           relation.name, relation.id, relation.className, label, related->DataSourceTypeAndName());
  return relationship;
}

}  // namespace

void ScrutinizeRelations(GraphicOrvane& service) {
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    std::vector<RelateInfo> kept;
    for (const RelateInfo& relation : layer->relations) {
      const ComPtr<IRelationshipClass> relationship = OpenServedRelationship(service.layers, *layer, relation);
      if (!relationship) continue;
      // Collected in a second list because the loop holds references into layer->relations, which
      // may be replaced only after it.
      kept.push_back(relation);
      // Both sides of a relation lead to the same entry. If layer 3 is the origin and layer 7 the
      // destination, layer 3 enters its own id as origin and 7 as destination; layer 7, whose role
      // is not Origin, enters its related id 3 as origin and itself as destination.
      const bool isOrigin = relation.role == Role::Origin;
      service.relationships.AddRelationship(relation.id, {.relationship = relationship,
                                                          .originLayerId = isOrigin ? id : relation.relatedId,
                                                          .destinationLayerId = isOrigin ? relation.relatedId : id,
                                                          .tableId = relation.tableId});
    }
    layer->relations = std::move(kept);
  }
}

}  // namespace orvane
