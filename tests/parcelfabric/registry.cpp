/*
 * Puts a parcel fabric service in front of a test's cadastre and talks to it as the user Ann
 * would. Whatever needs the service or the version goes through Service(), which on its first call
 * commits the land, starts the service and opens Ann's version and session; later calls reuse it.
 * Requests are put together as JSON text by the naming helpers, wrapped by Try and sent by Ask,
 * while results are read straight from the tables of the version. Land and options therefore have
 * to be ready before the first request or read.
 */
#include "registry.h"

#include "../apps/extension_types.h"
#include "base/text.h"
#include "host/environment.h"
#include "json/vocabulary.h"
#include "request/sessions.h"

namespace kelvo::test {
namespace {

constexpr char kType[] = "ParcelFabricServer";

}  // namespace

// The search result is used at once, so a type named kType has to be among ExtensionTypes().
Sibling ParcelFabricSibling() {
  const std::vector<ExtensionType> types = orvane::ExtensionTypes();
  const ExtensionType& type = *std::ranges::find(types, String(kType), &ExtensionType::name);
  return {type.name, type.classId, type.capabilities};
}

TestService& Registry::Service() {
  if (m_service) return *m_service;
  // The service works on saved data, so the open unit is closed before it starts.
  unit.Commit();
  TestService& service = m_service.emplace(*this, options);
  // Throws on a status other than 200, since no test can go on without the version and its
  // session.
  const auto ask = [&](const String& resource, const char* operation, const String& input) {
    const Answer answer = service.AskSibling(kVersionManagementServer.type, resource, operation, input);
    if (answer.status != 200) throw std::runtime_error(answer.body);
    return answer;
  };
  const Answer made = ask("", "create", R"({"versionName": "v1", "accessPermission": "public"})");
  for (const char* start : {"startReading", "startEditing"})
    ask("versions/" + made.At("versionInfo/versionGuid"), start, Format(R"({"sessionId": "%s"})", kSession));
  return service;
}

Answer Registry::Ask(std::string_view resource, std::string_view operation, std::string_view input,
                     std::string_view format) {
  return Service().AskSibling(kType, resource, operation, input, format);
}

// Gives bare members their frame. The comma is added only when there are members, or the JSON
// would end in a stray one; they come last, so a name given twice has the caller's value second.
Answer Registry::Try(std::string_view operation, std::string_view members) {
  return Ask("", operation,
             Format(R"({"gdbVersion": "ann.v1", "sessionId": "%s", "record": "%s"%s%s})", kSession, record,
                    members.empty() ? "" : ",", members));
}

Answer Registry::Do(std::string_view operation, std::string_view members) {
  Answer answer = Try(operation, members);
  if (answer.At("success") != "true") throw std::runtime_error(Format("%s %s: %s", operation, members, answer.body));
  return answer;
}

String Registry::Layer(std::string_view table) const { return std::to_string(Open(table)->Id() - 1); }

String Registry::Named(const ParcelReference& parcel) const {
  return Format(R"({"id": "%s", "layerId": "%s"})", parcel.id, Layer(parcel.layer));
}

String Registry::List(const Parcels& parcels) const {
  std::vector<String> names;
  for (const ParcelReference& parcel : parcels) names.push_back(Named(parcel));
  return "[" + Join(names, ",") + "]";
}

// Returns members without braces, ready for Try. `more` is put at the end, after the defaults it
// may replace.
String Registry::Dividing(const ParcelReference& parcel, std::string_view option, int count, double size,
                          std::string_view more) const {
  return Format(R"("divideParcelGuid": "%s", "divideParcelType": "%s", "divideOption": "%s", "divideNumberOfParts": %d,
      "dividePartAreaOrWidth": %s, "divideLineBearing": 90, "divideLeftSide": true, "divideDistributeRemainder": false,
      "defaultAreaUnit": %d%s%s)",
                parcel.id, Layer(parcel.layer), option, count, NumberText(size), kSquareMetres, more.empty() ? "" : ",",
                more);
}

// "ann.v1" exists only once Service() has run, hence the call whose result is dropped.
ComPtr<IVersion> Registry::Version() {
  Service();
  return query<IVersion>(Get())->FindVersion("ann.v1");
}

ComPtr<ITable> Registry::Edited(std::string_view table) { return query<IWorkspace>(Version())->OpenTable(table); }

std::vector<String> Registry::Now(std::string_view table, std::string_view fields, std::string_view where) {
  return Rows(Edited(table), fields, where);
}

Parcels Registry::ParcelsNow(std::string_view table) {
  Parcels found;
  for (const String& id : Now(table, "global_id")) found.push_back({GuidOf(id).value(), String(table)});
  return found;
}

// Takes retired rows too, as the empty condition replaces the default kCurrent. Comparing two such
// lists shows rows added, removed, reshaped, or moved between records.
std::vector<String> Registry::EverythingNow() {
  std::vector<String> rows;
  for (const char* table : {"tax", "tax_lines", "lots", "lots_lines", "land_points"})
    std::ranges::copy(Now(table, "global_id, shape, CreatedByRecord, RetiredByRecord", ""), std::back_inserter(rows));
  return rows;
}

// In an edit that is undone, and in Ann's session, which holds the lock.
std::vector<String> Registry::ErrorsNow() {
  const ComPtr<IVersion> version = Version();
  ComPtr<IPropertySet> environment;
  Must(CreatePropertySet(environment.Out()));
  Must(environment->SetProperty(c_serverLoggedInUser, "ann"));
  // Scopes close in reverse order: the edit is undone first, then the session ends, and Ann's
  // identity goes last.
  const RequestScope asAnn(environment);
  const orvane::ServerSideSession session(version);
  session->Resume(GuidOf(kSession).value(), true);
  const orvane::EditTransaction edit(version, [](HRESULT result, std::string_view) { Must(result); });
  return Validated(TopologyOf(Edited("tax")));
}

}  // namespace kelvo::test
