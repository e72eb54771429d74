#pragma once

#include <string_view>

#include "base/collections.h"
#include "faces/value_classes.h"
#include "geodatabase/attachments.h"
#include "geodatabase/filter.h"

// The service for callers in its own process, who are not asked for capabilities. A missing object is E_INVALIDARG, a
// missing out value E_POINTER, an id or count that does not fit 32 bits E_ID_TOO_LARGE. What the methods do is told
// in query/com_queries.h, query/service_edits.h and edit/com_edits.h.
namespace orvane {

struct ComShapeOptions;
struct IOrvaneInfo;

// Works on the published version, and keeps the rows that succeeded when others fail.
struct IGraphicOrvane : IUnknown {
  static constexpr Guid kIids[] = {kServiceInterface};

  virtual HRESULT Add(int32_t layer, IDataObjects* features, IEditResults** results) noexcept = 0;
  virtual HRESULT AddAttachments(int32_t layer, IAttachmentArray* attachments, IEditResults** results) noexcept = 0;
  virtual HRESULT ApplyEdits(ITableEdits* edits, ITableEditResults** results) noexcept = 0;
  virtual HRESULT Delete(int32_t layer, std::string_view where, IQueryFilter* filter) noexcept = 0;
  virtual HRESULT DeleteAttachments(int32_t layer, ILongArray* ids, IEditResults** results) noexcept = 0;
  virtual HRESULT DeleteByID(int32_t layer, ILongArray* ids, IEditResults** results) noexcept = 0;
  virtual HRESULT GetCount(int32_t layer, std::string_view where, IQueryFilter* filter, int32_t* count) noexcept = 0;
  virtual HRESULT GetLayers(IGraphicFeatureLayers** layers) noexcept = 0;
  virtual HRESULT GetServiceObjectCount(IZRNTableDescriptions* tables, IGeometry* geometry,
                                        int32_t* count) noexcept = 0;
  virtual HRESULT GetTables(bool ignoreLayers, IDataObjectTables** tables) noexcept = 0;
  virtual HRESULT Query(int32_t layer, std::string_view where, IQueryFilter* filter, IServiceDataOptions* options,
                        IServiceData** result) noexcept = 0;
  virtual HRESULT QueryAttachmentData(int32_t layer, ILongArray* ids, TransportType transport,
                                      IAttachmentArray** result) noexcept = 0;
  virtual HRESULT QueryAttachmentInfos(int32_t layer, ILongArray* ids, IAttachmentArray** result) noexcept = 0;
  virtual HRESULT QueryFromService(IZRNTableDescriptions* tables, IGeometry* geometry, ISpatialReference* outSR,
                                   ITimeReference* outTR, IServiceDataOptions* options,
                                   IServiceData** result) noexcept = 0;
  virtual HRESULT QueryIDs(int32_t layer, std::string_view where, IQueryFilter* filter, ILongArray** ids) noexcept = 0;
  virtual HRESULT QueryHTMLPopups(int32_t layer, ILongArray* ids, IStringArray** popups) noexcept = 0;
  virtual HRESULT QueryRelatedObjects(int32_t layer, ILongArray* ids, int32_t relationship, std::string_view where,
                                      std::string_view fields, bool grouped, ISpatialReference* outSR,
                                      ITimeReference* outTR, IServiceDataOptions* options,
                                      IServiceData** result) noexcept = 0;
  virtual HRESULT Update(int32_t layer, IDataObjects* updates, IEditResults** results) noexcept = 0;
  virtual HRESULT UpdateAttachments(int32_t layer, IAttachmentArray* attachments, IEditResults** results) noexcept = 0;
};

// The same in any version; with `rollback` one failed row undoes all. `offset` is how far shapes may be generalised.
struct IGraphicOrvane2 : IUnknown {
  static constexpr Guid kIids[] = {"389F4FA0-628D-403D-9015-62857CB1C05E"_guid};

  virtual HRESULT Add(std::string_view version, int32_t layer, IDataObjects* features, bool rollback,
                      IEditResults** results) noexcept = 0;
  virtual HRESULT AddAttachments(std::string_view version, int32_t layer, IAttachmentArray* attachments, bool rollback,
                                 IEditResults** results) noexcept = 0;
  virtual HRESULT ApplyEdits(std::string_view version, ITableEdits* edits, bool rollback,
                             ITableEditResults** results) noexcept = 0;
  virtual HRESULT Delete(std::string_view version, int32_t layer, std::string_view where, bool rollback,
                         IQueryFilter* filter) noexcept = 0;
  virtual HRESULT DeleteAttachments(std::string_view version, int32_t layer, ILongArray* ids, bool rollback,
                                    IEditResults** results) noexcept = 0;
  virtual HRESULT DeleteByID(std::string_view version, int32_t layer, ILongArray* ids, bool rollback,
                             IEditResults** results) noexcept = 0;
  virtual HRESULT GetCount(std::string_view version, int32_t layer, std::string_view where, IQueryFilter* filter,
                           int32_t* count) noexcept = 0;
  virtual HRESULT GetServerInfo(IOrvaneInfo** info) noexcept = 0;
  virtual HRESULT GetServiceObjectCount(std::string_view version, IZRNTableDescriptions* tables, IGeometry* geometry,
                                        int32_t* count) noexcept = 0;
  virtual HRESULT Query(std::string_view version, int32_t layer, std::string_view where, IQueryFilter* filter,
                        double offset, IServiceDataOptions* options, IServiceData** result) noexcept = 0;
  virtual HRESULT QueryAttachmentData(std::string_view version, int32_t layer, ILongArray* ids, TransportType transport,
                                      IAttachmentArray** result) noexcept = 0;
  virtual HRESULT QueryAttachmentInfos(std::string_view version, int32_t layer, ILongArray* ids,
                                       IAttachmentArray** result) noexcept = 0;
  virtual HRESULT QueryFromService(std::string_view version, IZRNTableDescriptions* tables, IGeometry* geometry,
                                   ISpatialReference* outSR, ITimeReference* outTR, double offset,
                                   IServiceDataOptions* options, IServiceData** result) noexcept = 0;
  virtual HRESULT QueryIDs(std::string_view version, int32_t layer, std::string_view where, IQueryFilter* filter,
                           ILongArray** ids) noexcept = 0;
  virtual HRESULT QueryHTMLPopups(std::string_view version, int32_t layer, ILongArray* ids,
                                  IStringArray** popups) noexcept = 0;
  virtual HRESULT QueryRelatedObjects(std::string_view version, int32_t layer, ILongArray* ids, int32_t relationship,
                                      std::string_view where, std::string_view fields, bool grouped,
                                      ISpatialReference* outSR, ITimeReference* outTR, double offset,
                                      IServiceDataOptions* options, IServiceData** result) noexcept = 0;
  virtual HRESULT Update(std::string_view version, int32_t layer, IDataObjects* updates, bool rollback,
                         IEditResults** results) noexcept = 0;
  virtual HRESULT UpdateAttachments(std::string_view version, int32_t layer, IAttachmentArray* attachments,
                                    bool rollback, IEditResults** results) noexcept = 0;
};

// The same with ids and counts of 64 bits.
struct IGraphicOrvane3 : IUnknown {
  static constexpr Guid kIids[] = {"6FDA8626-9FF6-40F4-B66B-E7DEA5B768E5"_guid};

  virtual HRESULT DeleteAttachments(std::string_view version, int32_t layer, ILongLongArray* ids, bool rollback,
                                    IEditResults** results) noexcept = 0;
  virtual HRESULT DeleteByID(std::string_view version, int32_t layer, ILongLongArray* ids, bool rollback,
                             IEditResults** results) noexcept = 0;
  virtual HRESULT QueryAttachmentData(std::string_view version, int32_t layer, ILongLongArray* ids,
                                      TransportType transport, IAttachmentArray** result) noexcept = 0;
  virtual HRESULT QueryAttachmentInfos(std::string_view version, int32_t layer, ILongLongArray* ids,
                                       IAttachmentArray** result) noexcept = 0;
  virtual HRESULT QueryIDs(std::string_view version, int32_t layer, std::string_view where, IQueryFilter* filter,
                           ILongLongArray** ids) noexcept = 0;
  virtual HRESULT QueryHTMLPopups(std::string_view version, int32_t layer, ILongLongArray* ids,
                                  IStringArray** popups) noexcept = 0;
  virtual HRESULT QueryRelatedObjects(std::string_view version, int32_t layer, ILongLongArray* ids,
                                      int32_t relationship, std::string_view where, std::string_view fields,
                                      bool grouped, ISpatialReference* outSR, ITimeReference* outTR, double offset,
                                      IServiceDataOptions* options, IServiceData** result) noexcept = 0;
  virtual HRESULT GetCount(std::string_view version, int32_t layer, std::string_view where, IQueryFilter* filter,
                           int64_t* count) noexcept = 0;
  virtual HRESULT GetServiceObjectCount(std::string_view version, IZRNTableDescriptions* tables, IGeometry* geometry,
                                        int64_t* count) noexcept = 0;
};

struct IGraphicOrvaneImpl : IUnknown {
  static constexpr Guid kIids[] = {"F61D5487-3B59-411F-8FAD-BBB6E268AED6"_guid};

  // The document of "layers" or "relationships", of which the summary has only ids and names. Any other name leaves
  // `json` alone; an empty one is S_FALSE.
  virtual HRESULT QueryResourceJSON(std::string_view name, std::string_view capabilities, String* json) noexcept = 0;
  virtual HRESULT QueryResourceJSON2(std::string_view name, bool summary, std::string_view capabilities,
                                     String* json) noexcept = 0;
  virtual HRESULT Query(std::string_view version, int32_t layer, std::string_view where, IQueryFilter* filter,
                        const ComShapeOptions& shapes, IServiceDataOptions* options, bool* exceededTransferLimit,
                        IServiceData** result) noexcept = 0;
  virtual HRESULT get_ExifInfoEnabled(bool* enabled) noexcept = 0;
};

}  // namespace orvane
