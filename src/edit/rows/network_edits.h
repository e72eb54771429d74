#pragma once

#include <map>

#include "edit/rows/edit_source.h"
#include "layer/edit_call.h"
#include "module/table_edit.h"
#include "networks/network.h"

// The edits that a utility network makes itself, in the version of the request. The first failure ends each of them.
namespace orvane {

using LayersById = std::map<int32_t, ComPtr<GraphicFeatureLayer>>;

struct VersionedNetwork {
  ComPtr<INetwork> network;
  // The layer's.
  ComPtr<ITable> table;
};
// E_FAIL for a layer that is in no utility network.
VersionedNetwork GetVersionedUtilityNetworkCore(const GraphicFeatureLayer& layer, const EditOptions& options);

// What Add, Update and DeleteByGlobalID do for the associations and the subnetworks table.
void AddAssociations(const GraphicFeatureLayer& layer, EditSource& rows, const EditOptions& options,
                     EditOutcome& outcome);
void AddSubnetSources(const GraphicFeatureLayer& layer, EditSource& rows, const EditOptions& options,
                      EditOutcome& outcome);
void UpdateAssociations(const GraphicFeatureLayer& layer, EditSource& rows, const EditOptions& options,
                        EditOutcome& outcome);
void DeleteSourcesOrAssociations(const GraphicFeatureLayer& layer, std::span<const String> globalIds,
                                 const EditOptions& options, EditOutcome& outcome);

// For a row of one of those two tables that comes by another road, before it is stored. That it is refused is a value,
// as any number of them may be.
HRESULT CheckNetworkRow(const GraphicFeatureLayer& layer, IRow* row);

struct NamedFeature {
  int32_t sourceId = 0;
  Guid id;
};
// A feature that ownership hides from the caller is none for him: E_NOT_FOUND, and `hidden` is its position. `table` is
// the one for the rows that name them.
HRESULT CheckVisible(const GraphicFeatureLayer& layer, ITable* table, std::span<const NamedFeature> features,
                     size_t* hidden);

// The first two write their results into the edits. Rows out of the user's reach count as missing. An edge is
// divided along only if the user could update it through one of `published`.
void Divide(const GraphicFeatureLayer& layer, const LayersById& published, std::span<DivideEdit> edits,
            const EditOptions& options, EditOutcome& outcome);
void Combine(const GraphicFeatureLayer& layer, std::span<CombineEdit> edits, const EditOptions& options,
             EditOutcome& outcome);
void DeleteAssociations(const GraphicFeatureLayer& layer, std::span<const Association> associations,
                        const EditOptions& options, EditOutcome& outcome);

}  // namespace orvane
