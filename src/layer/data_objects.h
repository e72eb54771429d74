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
  bool densifyTrueCurves = false;
  double maxAllowableOffset = 0;
  MultipatchOption multipatchOption = MultipatchOption::EmbedMaterials;
  // Which files of their models the features of a layer of 3D objects name. Empty: all.
  String formatOf3DObjects;
};

// Replaces `objects` by at most maxRecordCount of them; `exceeded` tells that a row was left. A failed fetch fails the
// call. E_INVALIDARG for a negative maximum and an invalid multipatch option.
HRESULT ObtainDataObjectArray(const GraphicFeatureLayer& layer, ICursor* cursor, const DataObjectOptions& options,
                              DataObjectArray* objects, bool* exceeded);

}  // namespace orvane
