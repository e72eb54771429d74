/*
 * Translates spatial references between objects and their JSON, message and GeoJSON crs forms. A
 * JSON object and a message both become a Description, from which Resolve picks the system and to
 * which it adds the tolerances; plain text and bare numbers skip that step. The writers mirror
 * this: they put down the code if there is one, and the definition of a usable reference if there
 * is none. In both directions a null reference stays apart from an unknown one that still carries
 * tolerances.
 */
#include "geometry/detail/coordinate_system.h"
#include "geometry/detail/json_values.h"
#include "geometry/encoding.h"
#include "geometry/geometry.pb.h"
#include "geometry/parameters.h"
#include "json/writer.h"

namespace kelvo {
namespace {

// Pairs the JSON keys with pointers to the members they fill, so that reading and writing run over
// the same table and cannot drift apart.
struct ToleranceKey {
  const char *key, *resolutionKey;
  double Tolerances::*tolerance, Tolerances::*resolution;
};

constexpr ToleranceKey kToleranceKeys[] = {
    {"xy", "xyResolution", &Tolerances::xy, &Tolerances::xyResolution},
    {"z", "zResolution", &Tolerances::z, &Tolerances::zResolution},
    {"m", "mResolution", &Tolerances::m, &Tolerances::mResolution},
};

// What a JSON object or a message says.
struct Description {
  int32_t code = 0, currentCode = 0, verticalCode = 0;
  String definition;
  Tolerances tolerances;

  // A vertical code or a tolerance alone does not name a system.
  bool NamesSystem() const { return code != 0 || currentCode != 0 || !definition.empty(); }
};

[[noreturn]] void RefuseUnreadable() { Fail(E_INVALIDARG, "The spatial reference cannot be read."); }

// The code wins over the definition, and the definition over the current code. With code 0,
// currentCode 3857 and a definition, the definition is parsed; without the definition, 3857 is
// looked up. The vertical code counts only on the lookup by code. If nothing is named, the unknown
// reference still takes the tolerances.
ComPtr<ISpatialReference> Resolve(const Description& description) {
  ComPtr<ISpatialReference> found = UnknownReference();
  if (description.code != 0 || (description.currentCode != 0 && description.definition.empty())) {
    const int32_t code = description.code != 0 ? description.code : description.currentCode;
    found = FindReference(code, description.verticalCode);
  } else if (!description.definition.empty()) {
    found = ParseReference(description.definition);
  }
  return WithTolerances(found, description.tolerances);
}

ComPtr<ISpatialReference> ReadObject(IJSONObject* json) {
  // The coordinate systems of images mean nothing to features.
  if (geo::IsGiven(json, "ics") || (geo::IsGiven(json, "icsns") && geo::IsGiven(json, "icsid"))) return nullptr;
  Description description;
  const std::pair<const char*, int32_t*> codes[] = {{"code", &description.code},
                                                    {"currentCode", &description.currentCode},
                                                    {"verticalCode", &description.verticalCode}};
  // A missing key leaves 0 in place, while a value that is there but is no code fails instead of
  // passing for unknown.
  for (const auto& [key, code] : codes) {
    const Variant value = json->GetVariant(key);
    if (!value.IsNothing() && !geo::ReadCode(value, code)) RefuseUnreadable();
  }
  json->Get("definition", &description.definition);
  // Needed before the check below, because a tolerance is the one member allowed without a system:
  // {} and an object with just a tolerance object give the unknown reference, but
  // {"verticalCode":5773} is refused.
  const auto tolerances = Member<ComPtr<IJSONObject>>(json, "tolerance");
  // Taking a misspelt key for "unknown" would leave coordinates unprojected without a word.
  if (!description.NamesSystem() && json->Count() > (tolerances ? 1 : 0)) RefuseUnreadable();
  for (const ToleranceKey& row : kToleranceKeys) {
    if (!tolerances) break;
    (*tolerances)->Get(row.key, &(description.tolerances.*row.tolerance));
    (*tolerances)->Get(row.resolutionKey, &(description.tolerances.*row.resolution));
  }
  return Resolve(description);
}

void WriteTolerances(const Tolerances& tolerances, JSONWriter* json) {
  json->StartObject("tolerance");
  for (const ToleranceKey& row : kToleranceKeys) {
    const double tolerance = tolerances.*row.tolerance, resolution = tolerances.*row.resolution;
    json->Write(row.key, tolerance);
    // A resolution of exactly a tenth of the tolerance is left out: tolerance 10 with resolution 1
    // writes one member, with resolution 0.5 it writes two.
    if (resolution != tolerance / 10) json->Write(row.resolutionKey, resolution);
  }
  json->EndObject();
}

constexpr ParameterName kToleranceNames[] = {{"xy"}, {"xyResolution"}, {"z"},     {"zResolution"},
                                             {"m"},  {"mResolution"},  {kAnyName}};

}  // namespace

constinit const ParameterName kReferenceNames[] = {
    {"code"}, {"currentCode"}, {"verticalCode"}, {"definition"}, {"tolerance", kToleranceNames}, {kAnyName}};

// Null means that no reference was given; input that is there but unreadable fails. The order of
// the tests matters: text is a definition, an object is read by its members, and what remains must
// be a code.
ComPtr<ISpatialReference> ReadReference(const Variant& json) {
  const Variant value = geo::ParseIfDocument(json);
  if (value.IsNothing()) return nullptr;
  if (value.IsText()) return ParseReference(value.Text());
  if (const auto object = query<IJSONObject>(value.Object())) return ReadObject(object);
  int32_t code = 0;
  if (!geo::ReadCode(value, &code)) RefuseUnreadable();
  return FindReference(code);
}

void AppendReference(ISpatialReference* reference, bool tolerances, String* out) {
  if (!reference) {
    *out += "null";
    return;
  }
  // The text is built apart and appended at the end, so a failure on the way leaves the output as
  // it was.
  JSONWriter json;
  json.StartObject();
  const int32_t code = reference->Code(), currentCode = reference->CurrentCode();
  if (code != 0) json.Write("code", code);
  // Code 102100 with current code 3857 writes both; 4326 with 4326 writes one. With code 0 the
  // current code may stand beside a definition, and Resolve then goes by the definition.
  if (currentCode != 0 && currentCode != code) json.Write("currentCode", currentCode);
  if (reference->VerticalCode() != 0) json.Write("verticalCode", reference->VerticalCode());
  if (code == 0 && IsUsable(reference)) json.Write("definition", reference->Definition());
  if (tolerances) WriteTolerances(reference->Tolerance(), &json);
  json.EndObject();
  *out += json.TakeText();
}

// Goes by the current code, so a reference known just by its definition becomes "null", as a null
// one does.
void AppendCrs(ISpatialReference* reference, String* out) {
  const int32_t code = reference ? reference->CurrentCode() : 0;
  *out += code == 0 ? "null" : Format(R"({"type":"name","properties":{"name":"EPSG:%d"}})", code);
}

// Gives no value, rather than an empty object, for a system without heights.
std::optional<String> HeightModel(ISpatialReference* reference) {
  const geo::CoordinateSystem& system = *geo::SystemOf(reference);
  if (!system.hasHeights) return std::nullopt;
  JSONWriter writer;
  writer.StartObject();
  writer.Write("heightModel", std::string_view(system.gravityRelated ? "gravityRelated" : "ellipsoidal"));
  writer.Write("verticalReference", system.verticalName);
  writer.Write("heightUnit", system.verticalUnit.name);
  writer.EndObject();
  return writer.TakeText();
}

void WriteReference(ISpatialReference* reference, kelvoPBuffer::KelvoTypes_SpatialReference* message) {
  // Clearing first means that a null reference leaves an empty message, which ReadReference turns
  // back into null.
  message->Clear();
  if (!reference) return;
  const int32_t code = reference->Code(), currentCode = reference->CurrentCode();
  if (code != 0) message->set_code(code);
  if (currentCode != 0 && currentCode != code) message->set_current_code(currentCode);
  if (reference->VerticalCode() != 0) message->set_vertical_code(reference->VerticalCode());
  if (code == 0 && IsUsable(reference)) message->set_definition(reference->Definition());
  // Set even if nothing else is, so an unknown reference is read back as unknown and not as null.
  // The z and m tolerances and the resolutions do not travel in this form.
  message->set_xy_tolerance(reference->Tolerance().xy);
}

ComPtr<ISpatialReference> ReadReference(const kelvoPBuffer::KelvoTypes_SpatialReference& message) {
  // The values are matched by position, so their order must follow the fields of Description.
  const Description description{message.code(),
                                message.current_code(),
                                message.vertical_code(),
                                message.definition(),
                                {.xy = message.xy_tolerance()}};
  return description.NamesSystem() || message.has_xy_tolerance() ? Resolve(description) : nullptr;
}

}  // namespace kelvo
