#pragma once

#include "geodatabase/cursor.h"
#include "map/query_parameters.h"
#include "module/data_object.h"

// Rows as the data objects of COM and SOAP callers.
namespace orvane {

class GraphicFeatureLayer;

// How rows become data objects.
struct DataObjectOptions {
  // Of the log line that tells of rows left out.
  std::string_view method;
  // Between commas. Only what the layer publishes and the rows have is taken.
  std::string_view subFields = "*";
  // The client's zone; null leaves dates as stored.
  ITimeReference* timeReference = nullptr;
  int32_t maxRecordCount = 0;
  // Heights, measures and decimals are the writers' business. Without a format of 3D objects the features of such a
  // layer name all files of their models.
  ShapeParameters shapes{};
};

// At most maxRecordCount of them. A failed fetch fails the call. E_INVALIDARG for a negative maximum and an invalid
// multipatch option.
DataObjects ObtainDataObjectArray(const GraphicFeatureLayer& layer, ICursor* cursor, const DataObjectOptions& options);

}  // namespace orvane
