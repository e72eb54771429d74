#pragma once

#include <span>
#include <string_view>

#include "geodatabase/replicas.h"
#include "rest/interfaces.h"
#include "xml/serialize.h"

// The elements of a SOAP message, and how each is read.
namespace orvane {

// What the elements of any message can say; each operation takes what it has elements for.
struct SoapArguments {
  int32_t layer = -1, relationship = -1;
  String version, where, fields, transport;
  bool rollback = false, ignoreLayers = false, grouped = false;
  double offset = 0;
  ComPtr<IDataObjects> objects;
  ComPtr<IAttachmentArray> attachments;
  ComPtr<ITableEdits> edits;
  ComPtr<ILongArray> ids;
  ComPtr<IQueryFilter> filter;
  ComPtr<IZRNTableDescriptions> tables;
  ComPtr<IServiceDataOptions> options;
  ComPtr<IGeometry> geometry;
  ComPtr<ISpatialReference> outSR;
  ComPtr<ITimeReference> outTR;
  String replicaName, sourceType, reconcilePolicy;
  ComPtr<IValueObject<GeoData>> geoData;
  ComPtr<IValueObject<ZRNReplicaDescription>> replicaDescription;
  ComPtr<IValueObject<ReplicaOptions>> replicaOptions;
  ComPtr<IValueObject<ExportOptions>> exportOptions;
  ComPtr<IValueObject<Replica>> replica;
};

enum class Presence {
  Optional,
  // Also when it cannot be read.
  Dispensable,
  // The element must be there. An empty object has its defaults.
  Required,
};

struct SoapElement {
  const char* name;
  // S_FALSE when the element is empty, E_POINTER for an object of another kind.
  HRESULT (*read)(IXMLSerializeData& message, int32_t index, const char* type, SoapArguments& arguments);
  Presence need;
  // Of an object whose element names none.
  const char* type;
};

template <auto member>
HRESULT ReadElement(IXMLSerializeData& message, int32_t index, const char* type, SoapArguments& arguments) {
  auto& value = arguments.*member;
  if constexpr (requires { value.Out(); }) {
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(message.GetObject(index, {}, type, object.Out()));
    value = query<std::remove_reference_t<decltype(*value)>>(object);
    if (!object) return S_FALSE;
    return value ? S_OK : E_POINTER;
  } else {
    return message.Get(index, &value);
  }
}

template <auto member>
constexpr SoapElement Element(const char* name, Presence need = Presence::Optional, const char* type = "") {
  return {name, ReadElement<member>, need, type};
}

}  // namespace orvane
