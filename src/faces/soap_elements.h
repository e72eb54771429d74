#pragma once

#include <span>
#include <string_view>

#include "faces/interfaces.h"
#include "geodatabase/replicas.h"
#include "module/messages.h"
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
  // False when the element is empty. An object of another kind is refused.
  bool (*read)(const SoapElement& element, IXMLSerializeData& message, int32_t index, SoapArguments& arguments);
  Presence need;
  // Of an object whose element names none.
  const char* type;
};

template <auto member>
bool ReadElement(const SoapElement& element, IXMLSerializeData& message, int32_t index, SoapArguments& arguments) {
  auto& value = arguments.*member;
  if constexpr (requires { value.Out(); }) {
    ComPtr<IUnknown> object;
    ThrowIfFailed(message.GetObject(index, {}, element.type, object.Out()));
    value = query<std::remove_reference_t<decltype(*value)>>(object);
    if (object && !value) Fail(E_POINTER, Message(Msg::InvalidValue, element.name));
    return object;
  } else {
    const HRESULT read = message.Get(index, &value);
    ThrowIfFailed(read);
    return read == S_OK;
  }
}

template <auto member>
constexpr SoapElement Element(const char* name, Presence need = Presence::Optional, const char* type = "") {
  return {name, ReadElement<member>, need, type};
}

}  // namespace orvane
