#include "xml/members.h"

#include <gmock/gmock.h>

#include <functional>
#include <set>

#include "base/property_set.h"
#include "base/text.h"
#include "com/class_table.h"
#include "support/geodatabase.h"
#include "xml/message.h"

namespace kelvo {

namespace {

struct Stop {
  String name;
  std::vector<Stop> branches;
};

enum class Traffic : uint8_t { bus, tram };

struct Route {
  int64_t id = -1;
  Traffic traffic = Traffic::bus;
  String picture;
  Variant tag;
  std::optional<std::vector<Guid>> depots;
  std::set<int32_t> zones;
  std::vector<Stop> stops;
  ComPtr<IPropertySet> properties;
  String remark;
};

using IRoute = IValueObject<Route>;
using Routes = std::vector<ComPtr<IRoute>>;

struct AsZoneList {
  using Stored = std::vector<int32_t>;
  static HRESULT Pack(const std::set<int32_t>& zones, Stored* stored) {
    stored->assign(zones.begin(), zones.end());
    return S_OK;
  }
  static HRESULT Unpack(const Stored& stored, std::set<int32_t>* zones) {
    *zones = {stored.begin(), stored.end()};
    return S_OK;
  }
};

}  // namespace

template <>
struct ValueTraits<Stop> {
  static const ValueType kType;
};

template <>
struct ValueTraits<Route> {
  static constexpr Guid kIids[] = {"0B6E41D7-5C2A-4F19-8E33-7A9D2C64B101"_guid};
  static const ValueType kType;
};

template <>
struct ValueTraits<Routes> {
  static constexpr Guid kIids[] = {"0B6E41D7-5C2A-4F19-8E33-7A9D2C64B102"_guid};
  static const ValueType kType;
};

namespace {

constexpr Guid kRouteClass = "0B6E41D7-5C2A-4F19-8E33-7A9D2C64B103"_guid;
constexpr Guid kRoutesClass = "0B6E41D7-5C2A-4F19-8E33-7A9D2C64B104"_guid;

constexpr ValueMember kStopMembers[] = {
    MemberOf<&Stop::name>("Name"),
    MemberOf<&Stop::branches>("Branches").Of("Stop").UnlessEmpty(),
};
constexpr ValueMember kRouteMembers[] = {
    MemberOf<&Route::id, AsIs, AsInt32>("ID"),
    MemberOf<&Route::traffic>("Traffic"),
    MemberOf<&Route::picture, AsIs, AsBase64>("Picture").UnlessEmpty(),
    MemberOf<&Route::tag>("Tag"),
    MemberOf<&Route::depots>("Depots"),
    MemberOf<&Route::zones, AsZoneList>("Zones").Of("Int"),
    MemberOf<&Route::stops>("Stops").Of("Stop"),
    MemberOf<&Route::properties>("Properties").Of("PropertySet"),
    MemberOf<&Route::remark>("Remark").Since(2, 5),
};
constexpr int16_t kRouteVersions[] = {-1, -1, -1, -1, 1, 2};
constexpr ValueMember kRoutesMembers[] = {ElementsOf<Routes>("Route")};

constexpr ClassInfo kClasses[] = {
    {kRouteClass, "Route", nullptr, "Route", true, CreateValueObject<Route>},
    {kRoutesClass, "Routes", nullptr, "ArrayOfRoute", true, CreateValueObject<Routes>},
};
const ClassRegistration kRegistration(kClasses);

}  // namespace

const ValueType ValueTraits<Stop>::kType = {kNullGuid, "Stop", kStopMembers};
const ValueType ValueTraits<Route>::kType = {kRouteClass, "Route", kRouteMembers, kRouteVersions};
const ValueType ValueTraits<Routes>::kType = {kRoutesClass, "ArrayOfRoute", kRoutesMembers};

namespace {

using testing::HasSubstr;
using testing::Not;

const ValueType& kRoute = ValueTraits<Route>::kType;

Route FullRoute() {
  Route route{12, Traffic::tram, String("\0\xFF", 2), 2.5, std::vector{kRouteClass}, {3, 4}, {{"Quay", {{"Pier"}}}}};
  test::Must(CreatePropertySet(route.properties.Out()));
  test::Must(route.properties->SetProperty("colour", "red"));
  route.remark = "at night";
  return route;
}

ComPtr<IMemoryStream> StreamOf(std::string_view bytes, int32_t version = kCurrentDocumentVersion) {
  ComPtr<IMemoryStream> stream = CreateMemoryStream(String(bytes));
  test::Must(stream->PutDocumentVersion(version));
  return stream;
}

String Saved(const Route& route, int32_t version = kCurrentDocumentVersion) {
  const auto stream = StreamOf("", version);
  EXPECT_TRUE(Succeeded(SaveMembers(kRoute, &route, stream, false)));
  return String(stream->Bytes());
}

String AsXml(IUnknown* object, int32_t version = kCurrentDocumentVersion) {
  SoapMessage message("M", NamespaceOf(version));
  String bytes;
  EXPECT_EQ(message.parameters->Add("Result", object), S_OK);
  test::Must(WriteSoap(message, &bytes));
  return bytes;
}

ComPtr<IXMLSerializeData> Parameters(const String& xml) {
  SoapMessage message;
  EXPECT_EQ(ReadSoap("<Envelope><Body><M>" + xml + "</M></Body></Envelope>", &message), S_OK);
  return message.parameters;
}

TEST(ValueObject, ComesBackEqualFromStreamAndXml) {
  Route withNoDepot;
  withNoDepot.depots.emplace();
  const auto routes = MakeObject(Routes{MakeObject(FullRoute()), MakeObject(Route()), MakeObject(withNoDepot)});

  const auto stream = StreamOf("");
  ComPtr<IValueObject<Routes>> loaded;
  ASSERT_EQ(SaveObject(routes, stream, true), S_OK);
  ASSERT_EQ(LoadObject(StreamOf(stream->Bytes()), loaded.Out()), S_OK);
  EXPECT_TRUE(EqualObjects(loaded, routes));
  EXPECT_FALSE(query<IRoute>(loaded));

  SoapMessage message;
  ComPtr<IUnknown> read;
  ASSERT_EQ(ReadSoap(AsXml(routes), &message), S_OK);
  ASSERT_EQ(GetXMLObject(message.parameters, "Result", {}, read.Out()), S_OK);
  EXPECT_TRUE(EqualObjects(read, routes));
}

TEST(ValueObject, HasTheFormsThatPeersRead) {
  Route route{12, Traffic::tram};
  route.zones = {3};
  EXPECT_EQ(EncodeHex(Saved(route, 4)), Replace("0100 0c00000000000000 01000000 00000000 0000 00000000 0100000003000000"
                                                "00000000",
                                                " ", "") +
                                            String(2 * kObjectRecordBytes, '0'));
  EXPECT_THAT(AsXml(MakeObject(Routes{MakeObject(route)})),
              HasSubstr(R"(<Result xsi:type="tns:ArrayOfRoute"><Route xsi:type="tns:Route"><ID>12</ID>)"
                        "<Traffic>1</Traffic><Tag/><Zones><Int>3</Int></Zones><Stops/><Remark/></Route></Result>"));
}

TEST(ValueObject, AMemberMayStandInOneFormOnly) {
  static constexpr ValueMember kMembers[] = {MemberOf<&Route::picture>("Picture").StreamOnly(),
                                             MemberOf<&Route::remark>("Remark").XmlOnly()};
  const ValueType type = {kNullGuid, "Route", kMembers};
  const Route route{.picture = "oak", .remark = "elm"};

  const auto stream = StreamOf("");
  Route loaded;
  ASSERT_TRUE(Succeeded(SaveMembers(type, &route, stream, false)));
  ASSERT_TRUE(Succeeded(LoadMembers(type, &loaded, StreamOf(stream->Bytes()))));
  EXPECT_EQ(loaded.picture + "|" + loaded.remark, "oak|");

  SoapMessage message("M");
  Route read;
  ASSERT_EQ(WriteMembers(type, &route, message.parameters), S_OK);
  EXPECT_EQ(message.parameters->Count(), 1);
  ASSERT_EQ(message.parameters->Add("Picture", String("ash")), S_OK);
  ASSERT_EQ(ReadMembers(type, &read, message.parameters), S_OK);
  EXPECT_EQ(read.picture + "|" + read.remark, "|elm");
}

TEST(ValueObject, ACloneIsDeepAndEveryMemberCountsInComparison) {
  const std::function<void(Route&)> changes[] = {
      [](Route& route) { route.id = 5'000'000'000; },
      [](Route& route) { route.traffic = Traffic::bus; },
      [](Route& route) { route.tag = 2.5f; },
      [](Route& route) { route.depots.reset(); },
      [](Route& route) { route.zones.insert(5); },
      [](Route& route) { route.stops[0].branches[0].name = "Dock"; },
      [](Route& route) { test::Must(route.properties->SetProperty("colour", "blue")); },
  };
  const auto source = MakeObject(Routes{MakeObject(FullRoute())});
  for (const auto& change : changes) {
    ComPtr<IClone> copy;
    ASSERT_EQ(query<IClone>(source)->Clone(copy.Out()), S_OK);
    EXPECT_TRUE(EqualObjects(copy, source));
    change(query<IValueObject<Routes>>(copy)->Value()[0]->Value());
    EXPECT_FALSE(EqualObjects(copy, source)) << &change - changes;
    EXPECT_EQ(copy->Assign(query<IClone>(MakeObject(Route()))), E_FAIL);
    EXPECT_EQ(copy->Assign(query<IClone>(source)), S_OK);
    EXPECT_TRUE(EqualObjects(copy, source));
  }
}

TEST(ValueObject, OldDocumentsLackTheLaterMembers) {
  const auto route = MakeObject(FullRoute());
  EXPECT_THAT(AsXml(route, 5), HasSubstr("at night"));
  EXPECT_THAT(AsXml(route, 4), Not(HasSubstr("Remark")));
  EXPECT_EQ(Saved(route->Value(), 3), "");
  ASSERT_EQ(query<IPersistStream>(route)->Load(StreamOf(Saved(route->Value(), 4))), S_OK);
  EXPECT_EQ(route->Value().remark, "");
  EXPECT_EQ(route->Value().id, 12);
}

TEST(ValueObject, DamagedStreamsAreRefusedAndChangeNothing) {
  const String whole = Saved(FullRoute());
  const auto route = MakeObject(Route());
  const auto persist = query<IPersistStream>(route);
  for (size_t size = 0; size < whole.size(); ++size) {
    ASSERT_TRUE(Failed(persist->Load(StreamOf(whole.substr(0, size))))) << size;
  }
  EXPECT_EQ(persist->Load(StreamOf("\x03" + whole.substr(1))), E_FAIL);
  EXPECT_EQ(route->Value().id, -1);

  String endless;
  for (int i = 0; i < 100'000; ++i) endless += String("\1\0\0\0\0\0\1\0\0\0", 10);
  for (const String& bytes : {endless, String("\1\0\0\0\0\0\xFF\xFF\xFF\x7F", 10)}) {
    Stop stop;
    EXPECT_EQ(LoadMembers(ValueTraits<Stop>::kType, &stop, StreamOf(bytes)), E_FAIL);
  }
}

TEST(ValueObject, XmlKeepsAbsentMembersAndRefusesWrongOnes) {
  Route route = FullRoute();
  ASSERT_EQ(ReadMembers(kRoute, &route, Parameters("<Unknown/><Zones><Int>9</Int></Zones><Properties/>")), S_OK);
  EXPECT_EQ(route.id, 12);
  EXPECT_EQ(route.zones, std::set{9});
  EXPECT_FALSE(route.properties);
  for (const char* xml :
       {"<ID>x</ID>", "<Traffic>256</Traffic>", "<Picture>*</Picture>", "<Depots><I>1</I></Depots>"}) {
    EXPECT_EQ(ReadMembers(kRoute, &route, Parameters(xml)), E_INVALIDARG) << xml;
  }

  Routes routes;
  const ValueType& type = ValueTraits<Routes>::kType;
  ASSERT_EQ(ReadMembers(type, &routes, Parameters("<Route/><Route><ID>4</ID></Route>")), S_OK);
  ASSERT_EQ(routes.size(), 1u);
  EXPECT_EQ(routes[0]->Value().id, 4);
  EXPECT_EQ(ReadMembers(type, &routes, Parameters(R"(<Route xsi:type="PropertySet"/>)")), E_NOINTERFACE);
}

TEST(ValueObject, AnIdBeyond32BitsFailsAndLeavesNoHalfObject) {
  SoapMessage message("M");
  EXPECT_EQ(message.parameters->Add("Result", MakeObject(Routes{MakeObject(Route{1LL << 31})})), E_ID_TOO_LARGE);
  EXPECT_EQ(message.parameters->Count(), 0);
}

}  // namespace
}  // namespace kelvo
