#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "base/collections.h"
#include "geodatabase/attachments.h"
#include "geodatabase/filter.h"
#include "module/service_data.h"
#include "module/table_descriptions.h"

// The bodies of the reading methods of IGraphicOrvane, 2 and 3, and of the SOAP operations of the same names. Each
// times itself and checks its layer. An empty version is the published one.
namespace orvane {

class GraphicOrvane;
struct IOrvaneInfo;

struct ComQuery {
  std::string_view gdbVersion;
  int32_t layerId = -1;
  std::string_view definitionExpression;
  // As the caller gave it, which may be null.
  IQueryFilter* filter = nullptr;
};

struct ComShapeOptions {
  bool returnM = false, returnZ = false, densifyTrueCurves = false;
  double maxAllowableOffset = 0;
  int32_t geometryPrecision = -2, multipatchOption = 0;
};

int64_t GetCount(GraphicOrvane& service, const ComQuery& query);
std::vector<int64_t> QueryIDs(GraphicOrvane& service, const ComQuery& query);
// `exceededTransferLimit` may be null.
ServiceData Query(GraphicOrvane& service, const ComQuery& query, const ComShapeOptions& shapes,
                  const ServiceDataOptions& options, bool* exceededTransferLimit = nullptr);

// Over several layers and tables; the geometry and the reference may be null.
int64_t GetServiceObjectCount(GraphicOrvane& service, std::string_view gdbVersion, const ZRNTableDescriptions& tables,
                              IGeometry* geometry);
ServiceData QueryFromService(GraphicOrvane& service, std::string_view gdbVersion, const ZRNTableDescriptions& tables,
                             IGeometry* geometry, ISpatialReference* outSR, double maxAllowableOffset,
                             const ServiceDataOptions& options);

struct ComRelatedQuery {
  std::string_view gdbVersion;
  int32_t sourceLayerId = -1;
  std::span<const int64_t> objectIds;
  int32_t relationshipId = -1;
  // Both of the related rows; the fields may be "*".
  std::string_view definitionExpression, outFields;
  bool groupBySourceOIDs = false;
  // Either may be null.
  ISpatialReference* outSR = nullptr;
  ITimeReference* outTR = nullptr;
  double maxAllowableOffset = 0;
};

ServiceData QueryRelatedObjects(GraphicOrvane& service, const ComRelatedQuery& query,
                                const ServiceDataOptions& options);

// The arrays and their elements have the XML types of attachment data, and of attachment infos.
ComPtr<IAttachmentArray> QueryAttachmentData(GraphicOrvane& service, std::string_view gdbVersion, int32_t layerId,
                                             std::span<const int64_t> attachmentIds, TransportType transport);
ComPtr<IAttachmentArray> QueryAttachmentInfos(GraphicOrvane& service, std::string_view gdbVersion, int32_t layerId,
                                              std::span<const int64_t> objectIds);

// By ascending id.
GraphicFeatureLayers GetLayers(GraphicOrvane& service);
DataObjectTables GetTables(GraphicOrvane& service, bool ignoreLayers);
ComPtr<IOrvaneInfo> GetServerInfo(GraphicOrvane& service);

}  // namespace orvane
