#pragma once

#include <optional>
#include <span>
#include <vector>

#include "geodatabase/dataset.h"
#include "geometry/reference.h"
#include "json/document.h"
#include "module/platform.h"

// What an operation has just edited, in the service's own JSON: for the servers beside the service, which
// have the service only as an object of its host.
namespace orvane {

class GraphicOrvane;

// -1 for a dataset that no layer or table shows.
int32_t GetLayerIdOfDataset(const GraphicOrvane& service, IDataset* dataset);
// Those that have such an id, in their order. No list where layers share a dataset: then no dataset has one.
std::optional<std::vector<ComPtr<IDataset>>> FilterEditedDatasets(const GraphicOrvane& service,
                                                                  std::span<const ComPtr<IDataset>> edited);

// "spatialReference", "adds", "updates" and "deletes" of one edited dataset; without a usable reference in the map's.
// Only rows that a query would show the caller: one that has left its sight is a delete, one that has entered it an
// add. Whether the caller may query at all is not asked here. Each row takes one of `budget`. Null when nothing was
// edited, and when a row is left over, which `exceeded` tells.
ComPtr<IJSONObject> GetEditedFeatures(GraphicOrvane& service, IDataset* dataset, ISpatialReference* reference,
                                      int32_t& budget, bool& exceeded, int32_t multipatchOption);

// For a sibling that has edited the service's data and tells its client what has changed.
struct IOrvaneReturnServiceEdits : IUnknown {
  static constexpr Guid kIids[] = {"52A9375D-82D9-4BD5-BD2F-1F5F018B06E1"_guid};

  // The budget with which to begin.
  virtual HRESULT GetMaxRecordCount(int32_t* count) noexcept = 0;
  virtual HRESULT FilterEditedDatasets(std::span<const ComPtr<IDataset>> edited,
                                       std::vector<ComPtr<IDataset>>* published) noexcept = 0;
  virtual HRESULT GetLayerIdOfDataset(IDataset* dataset, int32_t* id) noexcept = 0;
  virtual HRESULT GetEditedFeatures(IDataset* dataset, ISpatialReference* reference, int32_t* budget, bool* exceeded,
                                    IJSONObject** features) noexcept = 0;
  virtual HRESULT GetEditedFeatures2(IDataset* dataset, ISpatialReference* reference, int32_t* budget, bool* exceeded,
                                     int32_t multipatchOption, IJSONObject** features) noexcept = 0;
};

}  // namespace orvane
