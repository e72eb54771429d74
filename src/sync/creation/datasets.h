#pragma once

// Which datasets a replica or an extract takes, and which of their rows and fields. All that a layer keeps from its
// clients is decided here: the platform copies what the datasets say and knows nothing of layers.

#include "map/relate_info.h"
#include "sync/sync_parameters.h"

namespace orvane {

class GraphicFeatureLayer;
class GraphicOrvane;

// What a request says of one layer.
struct DatasetChoice {
  RowChoice rows = RowChoice::Filtered;
  bool useGeometry = true, includeRelated = true;
  // The client's, unchecked.
  String where;
};

// The datasets of a replica, as they are gathered.
class ReplicaDatasets {
 public:
  // `options` say whether attachments come along.
  ReplicaDatasets(const GraphicOrvane& service, const ReplicaOptions& options, ReplicaDescription& description)
      : m_service(service), m_options(options), m_description(description) {}

  // The layer with the rows and fields that the caller could query, and its attachments. E_INVALID_SQL for a condition
  // that the layer refuses.
  void AddReplicaDataset(const GraphicFeatureLayer& layer, const DatasetChoice& choice);
  // After all layers: the relationship classes whose both ends are taken.
  void AddRelationships();

  // Of the layers and tables that are taken, in the order of the datasets.
  std::vector<int32_t> LayerIds() const;
  bool Has(int32_t datasetId) const;

  // Links by object id are refused without it: they mean nothing where each copy gives ids of its own.
  bool allowObjectIdLinks = false;

 private:
  void AddAttachments(const GraphicFeatureLayer& layer);
  void AddRelationship(const GraphicFeatureLayer& layer, const RelateInfo& relation, bool includeRelated);

  const GraphicOrvane& m_service;
  const ReplicaOptions& m_options;
  ReplicaDescription& m_description;
};

// Fills the datasets and the registration of `description`, whose `data` is set, and the attachment options, from
// "layers" and "layerQueries". Gives the ids of the layers and tables among the datasets. Every failure has its words.
std::vector<int32_t> GenerateDatasetsForReplication(const GraphicOrvane& service,
                                                    const ZRNSyncRESTParameters& parameters,
                                                    ReplicaDescription& description, ReplicaOptions& options);

// The published fields that "layerQueries" names for the layer, with its ids and its shape; all where it names none.
std::vector<String> ChooseFields(const ZRNSyncRESTParameters& parameters, const GraphicFeatureLayer& layer);
// The same as the sub-fields of a filter.
String GetFieldsToInclude(const ZRNSyncRESTParameters& parameters, const GraphicFeatureLayer& layer);

}  // namespace orvane
