#pragma once

#include "geodatabase/dataset_base.h"
#include "geodatabase/store/workspace_object.h"

namespace kelvo {

// The base of the store's own dataset classes.
template <class Interface>
class DatasetObject : public DatasetBase<Interface> {
 public:
  DatasetObject(Workspace& workspace, DatasetEntryPtr entry) : DatasetBase<Interface>(workspace, std::move(entry)) {}

  Workspace& Owner() const { return this->m_place.Owner(); }
  Store& GetStore() const { return Owner().GetStore(); }
  // Copy it to keep it over a change of the catalogue.
  const DatasetEntryPtr& Entry() { return this->m_place.Entry(); }
};

}  // namespace kelvo
