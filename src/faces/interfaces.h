/*
 * Turns calls on the service's COM interfaces into calls of free functions in the same namespace.
 * Arguments are unwrapped inside the lambda that Guarded, GuardedOut or Produce runs, so what the
 * unwrapping throws comes back as an HRESULT instead of leaving a noexcept method, which would end
 * the process. Plain structs are wrapped as objects on the way out. The interfaces hold no state:
 * they reach the service through a private Service() that the implementing object supplies.
 */
#pragma once

#include "faces/com_edits.h"
#include "faces/com_queries.h"
#include "faces/com_values.h"
#include "faces/service_info.h"
#include "query/popups.h"
#include "rest/layer_resources.h"
#include "service/graphic_orvane.h"

// The service for callers in its own process, who are not asked for capabilities. A missing object is E_INVALIDARG, a
// missing out value E_POINTER, an id or count that does not fit 32 bits E_ID_TOO_LARGE. Each method calls one function,
// and the oldest interface goes through the second.
namespace orvane {

// In any version; with `rollback` one failed row undoes all. `offset` is how far shapes may be generalised.
struct IGraphicOrvane2 : IUnknown {
  // COM callers find a method by its place in the declaration, so inserting or moving one under a
  // published id breaks them. A changed signature needs an interface of its own, as the 64-bit one
  // below has.
  static constexpr Guid kIids[] = {"389F4FA0-628D-403D-9015-62857CB1C05E"_guid};

  // Produce tests `results` before it runs the lambda, so a null one is E_POINTER with no row
  // added. The lambda takes the out pointer, which selects the branch of Produce that checks an
  // HRESULT: when the function reports failure, `*results` stays null. The orvane:: prefix is
  // needed because a bare Add would find this method and not the function.
  virtual HRESULT Add(std::string_view version, int32_t layer, IDataObjects* features, bool rollback,
                      IEditResults** results) noexcept {
    return Produce(
        results, [&](auto* out) { return orvane::Add(Service(), {version, rollback}, layer, ValueOf(features), out); });
  }
  // AttachmentsOf goes through the whole array before the function is called, so an element that
  // cannot be converted fails the call before any attachment is added.
  virtual HRESULT AddAttachments(std::string_view version, int32_t layer, IAttachmentArray* attachments, bool rollback,
                                 IEditResults** results) noexcept {
    return Produce(results, [&](auto* out) {
      return orvane::AddAttachments(Service(), {version, rollback}, layer, AttachmentsOf(attachments), out);
    });
  }
  // The call has no layer parameter, so std::nullopt goes where the other edits pass their layer.
  virtual HRESULT ApplyEdits(std::string_view version, ITableEdits* edits, bool rollback,
                             ITableEditResults** results) noexcept {
    return Produce(results, [&](auto* out) {
      return orvane::ApplyEdits(Service(), {version, rollback}, std::nullopt, ValueOf(edits), out);
    });
  }
  // There is no result object, so the HRESULT is all the caller learns. `filter` goes on as it
  // came, null included, unlike the objects that pass through ValueOf.
  virtual HRESULT Delete(std::string_view version, int32_t layer, std::string_view where, bool rollback,
                         IQueryFilter* filter) noexcept {
    return Guarded([&] { return orvane::Delete(Service(), {version, rollback}, layer, where, filter); });
  }
  // IdsOf widens the ids to int64_t, so this method and its 64-bit counterpart call the same
  // function. A null array is E_INVALIDARG, but an empty one becomes an empty vector and still
  // reaches the function.
  virtual HRESULT DeleteAttachments(std::string_view version, int32_t layer, ILongArray* ids, bool rollback,
                                    IEditResults** results) noexcept {
    return Produce(results, [&](auto* out) {
      return orvane::DeleteAttachments(Service(), {version, rollback}, layer, IdsOf(ids), out);
    });
  }
  virtual HRESULT DeleteByID(std::string_view version, int32_t layer, ILongArray* ids, bool rollback,
                             IEditResults** results) noexcept {
    return Produce(
        results, [&](auto* out) { return orvane::DeleteByID(Service(), {version, rollback}, layer, IdsOf(ids), out); });
  }
  // The rows are counted first and Narrow then fits the number into 32 bits: 2147483647 still goes
  // out, 2147483648 is E_ID_TOO_LARGE.
  virtual HRESULT GetCount(std::string_view version, int32_t layer, std::string_view where, IQueryFilter* filter,
                           int32_t* count) noexcept {
    return Guarded([&] { return Narrow(orvane::GetCount(Service(), {version, layer, where, filter}), count); });
  }
  virtual HRESULT GetServerInfo(IOrvaneInfo** result) noexcept {
    return GuardedOut(result, [&] { return orvane::GetServerInfo(Service()); });
  }
  virtual HRESULT GetServiceObjectCount(std::string_view version, IZRNTableDescriptions* tables, IGeometry* geometry,
                                        int32_t* count) noexcept {
    return Guarded(
        [&] { return Narrow(orvane::GetServiceObjectCount(Service(), version, ValueOf(tables), geometry), count); });
  }
  // This lambda takes no argument, so Produce assigns what it returns, and a failure can only
  // arrive as an exception. Of the shape options just the offset can be chosen here; the other
  // fields keep their defaults. `options` is required, since ValueOf refuses null.
  virtual HRESULT Query(std::string_view version, int32_t layer, std::string_view where, IQueryFilter* filter,
                        double offset, IServiceDataOptions* options, IServiceData** result) noexcept {
    return Produce(result, [&] {
      return orvane::Query(Service(), {version, layer, where, filter}, {.maxAllowableOffset = offset},
                           ValueOf(options));
    });
  }
  // The result already is an array object, so GuardedOut hands it out and the ToFace step of
  // Produce is not needed.
  virtual HRESULT QueryAttachmentData(std::string_view version, int32_t layer, ILongArray* ids, TransportType transport,
                                      IAttachmentArray** result) noexcept {
    return GuardedOut(result,
                      [&] { return orvane::QueryAttachmentData(Service(), version, layer, IdsOf(ids), transport); });
  }
  virtual HRESULT QueryAttachmentInfos(std::string_view version, int32_t layer, ILongArray* ids,
                                       IAttachmentArray** result) noexcept {
    return GuardedOut(result, [&] { return orvane::QueryAttachmentInfos(Service(), version, layer, IdsOf(ids)); });
  }
  virtual HRESULT QueryFromService(std::string_view version, IZRNTableDescriptions* tables, IGeometry* geometry,
                                   ISpatialReference* outSR, ITimeReference*, double offset,
                                   IServiceDataOptions* options, IServiceData** result) noexcept {
    return Produce(result, [&] {
      return orvane::QueryFromService(Service(), version, ValueOf(tables), geometry, outSR, offset, ValueOf(options));
    });
  }
  // One id above 2147483647 makes the whole call E_ID_TOO_LARGE rather than shortening the list.
  // Callers with such ids need the method of the 64-bit interface.
  virtual HRESULT QueryIDs(std::string_view version, int32_t layer, std::string_view where, IQueryFilter* filter,
                           ILongArray** ids) noexcept {
    return GuardedOut(
        ids, [&] { return MakeIdList<ILongArray>(orvane::QueryIDs(Service(), {version, layer, where, filter})); });
  }
  // The function takes 32-bit ids, so the array's own items are passed on without the widening
  // copy of IdsOf. Required keeps the null check that IdsOf would have made.
  virtual HRESULT QueryHTMLPopups(std::string_view version, int32_t layer, ILongArray* ids,
                                  IStringArray** popups) noexcept {
    return GuardedOut(popups, [&] {
      return MakeTextList(orvane::QueryHTMLPopups(Service(), version, layer, Required(ids).Items()));
    });
  }
  // The values in braces are matched by position, and neighbours such as `where` and `fields` have
  // the same type, so swapping them would compile and change the query. The offset travels among
  // them here, while Query puts it in the shape options.
  virtual HRESULT QueryRelatedObjects(std::string_view version, int32_t layer, ILongArray* ids, int32_t relationship,
                                      std::string_view where, std::string_view fields, bool grouped,
                                      ISpatialReference* outSR, ITimeReference* outTR, double offset,
                                      IServiceDataOptions* options, IServiceData** result) noexcept {
    return Produce(result, [&] {
      return orvane::QueryRelatedObjects(
          Service(), {version, layer, IdsOf(ids), relationship, where, fields, grouped, outSR, outTR, offset},
          ValueOf(options));
    });
  }
  // ValueOf gives a reference into the caller's object, so the rows are not copied here and
  // `updates` must stay alive and unchanged during the call.
  virtual HRESULT Update(std::string_view version, int32_t layer, IDataObjects* updates, bool rollback,
                         IEditResults** results) noexcept {
    return Produce(results, [&](auto* out) {
      return orvane::Update(Service(), {version, rollback}, layer, ValueOf(updates), out);
    });
  }
  virtual HRESULT UpdateAttachments(std::string_view version, int32_t layer, IAttachmentArray* attachments,
                                    bool rollback, IEditResults** results) noexcept {
    return Produce(results, [&](auto* out) {
      return orvane::UpdateAttachments(Service(), {version, rollback}, layer, AttachmentsOf(attachments), out);
    });
  }

 private:
  // Each interface declares this for itself, and one override in the implementing class serves
  // them all. Standing last, it does not shift the places of the methods that callers use.
  virtual GraphicOrvane& Service() noexcept = 0;
};

// The same on the published version. It keeps the rows that succeeded when others fail.
struct IGraphicOrvane : IUnknown {
  static constexpr Guid kIids[] = {kServiceInterface};

  // In these forwarding calls `{}` is the version, false is `rollback` and 0.0 is the offset, the
  // arguments this interface lacks. No guard is needed, because the second interface's methods are
  // noexcept and return an HRESULT, which goes back unchanged along with their null checks.
  virtual HRESULT Add(int32_t layer, IDataObjects* features, IEditResults** results) noexcept {
    return Second().Add({}, layer, features, false, results);
  }
  virtual HRESULT AddAttachments(int32_t layer, IAttachmentArray* attachments, IEditResults** results) noexcept {
    return Second().AddAttachments({}, layer, attachments, false, results);
  }
  virtual HRESULT ApplyEdits(ITableEdits* edits, ITableEditResults** results) noexcept {
    return Second().ApplyEdits({}, edits, false, results);
  }
  // The second interface has `rollback` between `where` and `filter`, so false comes before the
  // filter.
  virtual HRESULT Delete(int32_t layer, std::string_view where, IQueryFilter* filter) noexcept {
    return Second().Delete({}, layer, where, false, filter);
  }
  virtual HRESULT DeleteAttachments(int32_t layer, ILongArray* ids, IEditResults** results) noexcept {
    return Second().DeleteAttachments({}, layer, ids, false, results);
  }
  virtual HRESULT DeleteByID(int32_t layer, ILongArray* ids, IEditResults** results) noexcept {
    return Second().DeleteByID({}, layer, ids, false, results);
  }
  virtual HRESULT GetCount(int32_t layer, std::string_view where, IQueryFilter* filter, int32_t* count) noexcept {
    return Second().GetCount({}, layer, where, filter, count);
  }
  // The second interface has no counterpart of this method or of GetTables, so both call their
  // function directly and bring their own Produce.
  virtual HRESULT GetLayers(IGraphicFeatureLayers** result) noexcept {
    return Produce(result, [&] { return orvane::GetLayers(Service()); });
  }
  virtual HRESULT GetServiceObjectCount(IZRNTableDescriptions* tables, IGeometry* geometry, int32_t* count) noexcept {
    return Second().GetServiceObjectCount({}, tables, geometry, count);
  }
  virtual HRESULT GetTables(bool ignoreLayers, IDataObjectTables** tables) noexcept {
    return Produce(tables, [&] { return orvane::GetTables(Service(), ignoreLayers); });
  }
  virtual HRESULT Query(int32_t layer, std::string_view where, IQueryFilter* filter, IServiceDataOptions* options,
                        IServiceData** result) noexcept {
    return Second().Query({}, layer, where, filter, 0.0, options, result);
  }
  virtual HRESULT QueryAttachmentData(int32_t layer, ILongArray* ids, TransportType transport,
                                      IAttachmentArray** result) noexcept {
    return Second().QueryAttachmentData({}, layer, ids, transport, result);
  }
  virtual HRESULT QueryAttachmentInfos(int32_t layer, ILongArray* ids, IAttachmentArray** result) noexcept {
    return Second().QueryAttachmentInfos({}, layer, ids, result);
  }
  virtual HRESULT QueryFromService(IZRNTableDescriptions* tables, IGeometry* geometry, ISpatialReference* outSR,
                                   ITimeReference* outTR, IServiceDataOptions* options,
                                   IServiceData** result) noexcept {
    return Second().QueryFromService({}, tables, geometry, outSR, outTR, 0.0, options, result);
  }
  virtual HRESULT QueryIDs(int32_t layer, std::string_view where, IQueryFilter* filter, ILongArray** ids) noexcept {
    return Second().QueryIDs({}, layer, where, filter, ids);
  }
  virtual HRESULT QueryHTMLPopups(int32_t layer, ILongArray* ids, IStringArray** popups) noexcept {
    return Second().QueryHTMLPopups({}, layer, ids, popups);
  }
  virtual HRESULT QueryRelatedObjects(int32_t layer, ILongArray* ids, int32_t relationship, std::string_view where,
                                      std::string_view fields, bool grouped, ISpatialReference* outSR,
                                      ITimeReference* outTR, IServiceDataOptions* options,
                                      IServiceData** result) noexcept {
    return Second().QueryRelatedObjects({}, layer, ids, relationship, where, fields, grouped, outSR, outTR, 0.0,
                                        options, result);
  }
  virtual HRESULT Update(int32_t layer, IDataObjects* updates, IEditResults** results) noexcept {
    return Second().Update({}, layer, updates, false, results);
  }
  virtual HRESULT UpdateAttachments(int32_t layer, IAttachmentArray* attachments, IEditResults** results) noexcept {
    return Second().UpdateAttachments({}, layer, attachments, false, results);
  }

 private:
  virtual GraphicOrvane& Service() noexcept = 0;
  // Must lead to the same service as Service(), or GetLayers and GetTables would describe another
  // one than the forwarded calls work on.
  virtual IGraphicOrvane2& Second() noexcept = 0;
};

// As the second, with ids and counts of 64 bits.
struct IGraphicOrvane3 : IUnknown {
  // Holds just the methods whose signatures carry ids or counts. For the others, such as Add or
  // Query, callers stay with the second interface.
  static constexpr Guid kIids[] = {"6FDA8626-9FF6-40F4-B66B-E7DEA5B768E5"_guid};

  virtual HRESULT DeleteAttachments(std::string_view version, int32_t layer, ILongLongArray* ids, bool rollback,
                                    IEditResults** results) noexcept {
    return Produce(results, [&](auto* out) {
      return orvane::DeleteAttachments(Service(), {version, rollback}, layer, IdsOf(ids), out);
    });
  }
  virtual HRESULT DeleteByID(std::string_view version, int32_t layer, ILongLongArray* ids, bool rollback,
                             IEditResults** results) noexcept {
    return Produce(
        results, [&](auto* out) { return orvane::DeleteByID(Service(), {version, rollback}, layer, IdsOf(ids), out); });
  }
  virtual HRESULT QueryAttachmentData(std::string_view version, int32_t layer, ILongLongArray* ids,
                                      TransportType transport, IAttachmentArray** result) noexcept {
    return GuardedOut(result,
                      [&] { return orvane::QueryAttachmentData(Service(), version, layer, IdsOf(ids), transport); });
  }
  virtual HRESULT QueryAttachmentInfos(std::string_view version, int32_t layer, ILongLongArray* ids,
                                       IAttachmentArray** result) noexcept {
    return GuardedOut(result, [&] { return orvane::QueryAttachmentInfos(Service(), version, layer, IdsOf(ids)); });
  }
  // Calls the same function as the 32-bit method, but an id such as 3000000000 fits the array
  // built here.
  virtual HRESULT QueryIDs(std::string_view version, int32_t layer, std::string_view where, IQueryFilter* filter,
                           ILongLongArray** ids) noexcept {
    return GuardedOut(
        ids, [&] { return MakeIdList<ILongLongArray>(orvane::QueryIDs(Service(), {version, layer, where, filter})); });
  }
  // Popups are made from 32-bit ids even here, so the ids are narrowed first: one of 2147483648 is
  // E_ID_TOO_LARGE before any popup is made.
  virtual HRESULT QueryHTMLPopups(std::string_view version, int32_t layer, ILongLongArray* ids,
                                  IStringArray** popups) noexcept {
    return GuardedOut(popups, [&] {
      // A named variable keeps the list alive until the popups are made, since the items passed
      // below belong to it.
      const auto narrow = MakeIdList<ILongArray>(IdsOf(ids));
      return MakeTextList(orvane::QueryHTMLPopups(Service(), version, layer, narrow->Items()));
    });
  }
  virtual HRESULT QueryRelatedObjects(std::string_view version, int32_t layer, ILongLongArray* ids,
                                      int32_t relationship, std::string_view where, std::string_view fields,
                                      bool grouped, ISpatialReference* outSR, ITimeReference* outTR, double offset,
                                      IServiceDataOptions* options, IServiceData** result) noexcept {
    return Produce(result, [&] {
      return orvane::QueryRelatedObjects(
          Service(), {version, layer, IdsOf(ids), relationship, where, fields, grouped, outSR, outTR, offset},
          ValueOf(options));
    });
  }
  // GuardedOut writes the count without Narrow, so 3000000000 goes out as it is.
  virtual HRESULT GetCount(std::string_view version, int32_t layer, std::string_view where, IQueryFilter* filter,
                           int64_t* count) noexcept {
    return GuardedOut(count, [&] { return orvane::GetCount(Service(), {version, layer, where, filter}); });
  }
  virtual HRESULT GetServiceObjectCount(std::string_view version, IZRNTableDescriptions* tables, IGeometry* geometry,
                                        int64_t* count) noexcept {
    return GuardedOut(count,
                      [&] { return orvane::GetServiceObjectCount(Service(), version, ValueOf(tables), geometry); });
  }

 private:
  virtual GraphicOrvane& Service() noexcept = 0;
};

// Adds what the numbered interfaces leave out: resource documents for given capabilities, and a
// query with the full shape options and an `exceeded` flag.
struct IGraphicOrvaneImpl : IUnknown {
  static constexpr Guid kIids[] = {"F61D5487-3B59-411F-8FAD-BBB6E268AED6"_guid};

  // The document of "layers" or "relationships", of which the summary has only ids and names. Any other name leaves
  // `json` alone; an empty one is S_FALSE.
  virtual HRESULT QueryResourceJSON(std::string_view name, std::string_view capabilities, String* json) noexcept {
    return QueryResourceJSON2(name, false, capabilities, json);
  }
  virtual HRESULT QueryResourceJSON2(std::string_view name, bool summary, std::string_view capabilities,
                                     String* json) noexcept {
    // Tested before the name, so a null `json` is E_POINTER even when the name is empty.
    if (!json) return E_POINTER;
    if (name.empty()) return S_FALSE;
    return Guarded([&] {
      // An empty result is no error, so a caller who must tell an unknown name from a found
      // document has to clear `json` before the call.
      if (auto found = orvane::QueryResourceJSON(Service(), name, summary, capabilities)) *json = std::move(*found);
    });
  }
  virtual HRESULT Query(std::string_view version, int32_t layer, std::string_view where, IQueryFilter* filter,
                        const ComShapeOptions& shapes, IServiceDataOptions* options, bool* exceeded,
                        IServiceData** result) noexcept {
    // Produce tests only its own out object, so this one is tested here. With a null `exceeded`
    // the query does not run, and `*result` is left as it was, not set to null.
    if (!exceeded) return E_POINTER;
    return Produce(result, [&] {
      return orvane::Query(Service(), {version, layer, where, filter}, shapes, ValueOf(options), exceeded);
    });
  }
  virtual HRESULT get_ExifInfoEnabled(bool* enabled) noexcept {
    // Needs no Guarded, because it copies one flag and calls only the noexcept Service().
    if (!enabled) return E_POINTER;
    *enabled = Service().settings.exifInfoEnabled;
    return S_OK;
  }

 private:
  virtual GraphicOrvane& Service() noexcept = 0;
};

}  // namespace orvane
