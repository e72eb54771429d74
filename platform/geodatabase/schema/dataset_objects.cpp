#include "geodatabase/rows/relationship_class.h"
#include "geodatabase/schema/schema.h"
#include "geodatabase/store/dataset_object.h"

namespace kelvo::schema {
namespace {

class FeatureDataset final : public DatasetObject<IFeatureDataset> {
 public:
  using DatasetObject::DatasetObject;

  HRESULT GetMembers(std::vector<ComPtr<IDataset>>* members) noexcept override {
    if (!members) return E_POINTER;
    members->clear();
    return Guarded([&] {
      const CataloguePtr catalogue = GetStore().GetCatalogue();
      std::vector<ComPtr<IDataset>> opened;
      for (const DatasetEntryPtr& entry : catalogue->datasets) {
        if (entry->parent == Id()) RETURN_IF_FAILED(Owner().Open(entry, &opened.emplace_back()));
      }
      *members = std::move(opened);
      return S_OK;
    });
  }
};

}  // namespace

ComPtr<IDataset> MakeDataset(Workspace& workspace, const DatasetEntryPtr& entry) {
  if (entry->relationship) return MakeRelationshipClass(workspace, entry);
  if (entry->type == DatasetType::FeatureDataset) return Make<FeatureDataset>(workspace, entry);
  const DatasetKind* kind = FindDatasetKind(entry->type);
  if (!kind || !kind->open) {
    Fail(E_DATASET_TYPE, Format("The dataset '%s' is of a kind that this program does not know.", entry->name));
  }
  ComPtr<IDataset> dataset;
  ThrowIfFailed(kind->open(&workspace, entry->id, dataset.Out()));
  return dataset;
}

}  // namespace kelvo::schema
