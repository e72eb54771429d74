/*
 * Turns a catalogue entry into the object that callers use: a relationship class, a feature
 * dataset, or what the registered kind of its type opens.
 */
#include "geodatabase/rows/relationship_class.h"
#include "geodatabase/schema/schema.h"
#include "geodatabase/store/dataset_object.h"

namespace kelvo::schema {
namespace {

class FeatureDataset final : public DatasetObject<IFeatureDataset> {
 public:
  using DatasetObject::DatasetObject;

  std::vector<ComPtr<IDataset>> GetMembers() override {
    // Held for the whole loop, so the entries stay alive while members are opened.
    const CataloguePtr catalogue = GetStore().GetCatalogue();
    std::vector<ComPtr<IDataset>> members;
    for (const DatasetEntryPtr& entry : catalogue->datasets) {
      if (entry->parent == Id()) members.push_back(Owner().Open(entry));
    }
    return members;
  }
};

}  // namespace

ComPtr<IDataset> MakeDataset(Workspace& workspace, const DatasetEntryPtr& entry) {
  // Comes first, so an entry with a relationship is opened as one whatever its type.
  if (entry->relationship) return MakeRelationshipClass(workspace, entry);
  if (entry->type == DatasetType::FeatureDataset) return Make<FeatureDataset>(workspace, entry);
  const DatasetKind* kind = FindDatasetKind(entry->type);
  if (!kind || !kind->open) {
    Fail(E_DATASET_TYPE, Format("The dataset '%s' is of a kind that this program does not know.", entry->name));
  }
  return kind->open(&workspace, entry->id);
}

}  // namespace kelvo::schema
