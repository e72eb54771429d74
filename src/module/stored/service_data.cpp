// The envelope of query results in streams and XML.

#include "json/vocabulary.h"
#include "module/value_members.h"

namespace orvane {

namespace {

// An empty text asks for nothing special.
struct AsTransportName : AsCodeText<transportTypes, E_PARAMETER_VALUE> {
  // Hides the Unpack of the base. For an empty text it succeeds and leaves *type alone, which in
  // fresh options is Embedded.
  static HRESULT Unpack(const String& text, TransportType* type) {
    return text.empty() ? S_OK : AsCodeText::Unpack(text, type);
  }
};

// An empty format counts as serialised too, since only "Native" means objects.
bool IsSerialised(const ServiceDataOptions& options) { return !options.IsNative(); }

bool HoldsObjects(const ServiceData& data) {
  return data.options.IsNative() && (ValueIn<DataObjects>(data.object) || ValueIn<DataObjectGroups>(data.object));
}

template <TransportType type>
bool TravelsAs(const ServiceData& data) {
  // At most one transport holds for an answer: a serialised one with Url has a URI and no
  // EmbeddedData, and a native one has neither.
  return IsSerialised(data.options) && data.options.transportType == type;
}

// Native options are written without a TransportType, as objects need no transport.
constexpr WrittenWhen<ServiceDataOptions> kTransport(
    IsSerialised, MemberOf<&ServiceDataOptions::transportType, AsIs, AsTransportName>("TransportType"));

constexpr ValueMember kServiceDataOptionsMembers[] = {
    MemberOf<&ServiceDataOptions::eTag>("ETag"),
    MemberOf<&ServiceDataOptions::format>("Format"),
    MemberOf<&ServiceDataOptions::properties>("Properties").Of("PropertySet"),
    kTransport.Row(),
};

constexpr WrittenWhen<ServiceData> kObject(HoldsObjects, MemberOf<&ServiceData::object>("Object").Of("DataObjects"));
// The result can be any bytes, which XML text cannot hold as they are, hence Base64.
constexpr WrittenWhen<ServiceData> kEmbeddedData(
    TravelsAs<TransportType::Embedded>,
    MemberOf<&ServiceData::embeddedData, AsIs, AsBase64>("EmbeddedData").UnlessEmpty());
constexpr WrittenWhen<ServiceData> kUri(TravelsAs<TransportType::Url>, MemberOf<&ServiceData::uri>("URI"));
// Used twice below, since the orders differ. XML runs options, object, data, URI, NotModified,
// ResponseETag; a stream runs data, NotModified, object, ResponseETag, options, URI.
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

}  // namespace orvane

using namespace orvane;

// constinit makes the compiler refuse a start value computed at run time, so static objects of
// other files can use the type while the library loads.
constinit const ValueType ValueTraits<ServiceDataOptions>::kType =
    ValueTypeOf<ServiceDataOptions>(kServiceDataOptionsMembers);
constinit const ValueType ValueTraits<ServiceData>::kType = ValueTypeOf<ServiceData>(kServiceDataMembers);
