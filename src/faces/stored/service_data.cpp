// The envelope of query results in streams and XML.

#include "faces/value_faces.h"
#include "json/vocabulary.h"

namespace orvane {

namespace {

// An empty text asks for nothing special.
struct AsTransportName : AsCodeText<transportTypes, E_PARAMETER_VALUE> {
  static HRESULT Unpack(const String& text, TransportType* type) {
    return text.empty() ? S_OK : AsCodeText::Unpack(text, type);
  }
};

bool IsSerialised(const ServiceDataOptions& options) { return !options.IsNative(); }

// As the object of the one or the other.
struct AsOneObject {
  using Stored = ComPtr<IUnknown>;
  static HRESULT Pack(const auto& objects, Stored* stored) {
    *stored = ResultObject(objects);
    return S_OK;
  }
  static HRESULT Unpack(const Stored& stored, auto* objects) {
    if (const DataObjects* rows = ValueIn<DataObjects>(stored)) {
      *objects = *rows;
    } else if (const DataObjectGroups* groups = ValueIn<DataObjectGroups>(stored)) {
      *objects = *groups;
    } else {
      *objects = {};
    }
    return S_OK;
  }
};

bool HoldsObjects(const ServiceData& data) { return data.options.IsNative() && data.objects.index() > 0; }

template <TransportType type>
bool TravelsAs(const ServiceData& data) {
  return IsSerialised(data.options) && data.options.transportType == type;
}

constexpr WrittenWhen<ServiceDataOptions> kTransport(
    IsSerialised, MemberOf<&ServiceDataOptions::transportType, AsIs, AsTransportName>("TransportType"));

constexpr ValueMember kServiceDataOptionsMembers[] = {
    MemberOf<&ServiceDataOptions::eTag>("ETag"),
    MemberOf<&ServiceDataOptions::format>("Format"),
    MemberOf<&ServiceDataOptions::properties>("Properties").Of("PropertySet"),
    kTransport.Row(),
};

constexpr WrittenWhen<ServiceData> kObject(HoldsObjects,
                                           MemberOf<&ServiceData::objects, AsOneObject>("Object").Of("DataObjects"));
constexpr WrittenWhen<ServiceData> kEmbeddedData(
    TravelsAs<TransportType::Embedded>,
    MemberOf<&ServiceData::embeddedData, AsIs, AsBase64>("EmbeddedData").UnlessEmpty());
constexpr WrittenWhen<ServiceData> kUri(TravelsAs<TransportType::Url>, MemberOf<&ServiceData::uri>("URI"));
constexpr ValueMember kOptions = ObjectMember<&ServiceData::options>("ServiceDataOptions");

// XML has the options and the result in front, a stream has them among the rest.
constexpr ValueMember kServiceDataMembers[] = {
    kOptions.XmlOnly(),
    kObject.Row().XmlOnly(),
    kEmbeddedData.Row(),
    kUri.Row().XmlOnly(),
    MemberOf<&ServiceData::notModified>("NotModified"),
    kObject.Row().StreamOnly(),
    MemberOf<&ServiceData::responseETag>("ResponseETag"),
    kOptions.StreamOnly(),
    kUri.Row().StreamOnly(),
};

}  // namespace

ComPtr<IUnknown> ResultObject(const decltype(ServiceData::objects)& result) {
  if (const auto* rows = std::get_if<DataObjects>(&result)) return ToObject(*rows);
  if (const auto* groups = std::get_if<DataObjectGroups>(&result)) return ToObject(*groups);
  return nullptr;
}

}  // namespace orvane

using namespace orvane;

constinit const ValueType ValueTraits<ServiceDataOptions>::kType =
    ValueTypeOf<ServiceDataOptions>(kServiceDataOptionsMembers);
constinit const ValueType ValueTraits<ServiceData>::kType = ValueTypeOf<ServiceData>(kServiceDataMembers);
