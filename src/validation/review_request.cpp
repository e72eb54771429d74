/*
 * Turns the JSON of a review into the category, layer ids and errors of WriteErrorsParams.
 * ReadErrors walks the layers and gives each entry to an EntryReader of its own, which first
 * collects bare errors from places, object ids or sketches, and then stamps them with the entry's
 * kind, severity and message. The category must have been read before, as it chooses between
 * places and rows. On the way badPart is kept at the member being read, so that a failure can be
 * reported with it.
 */
#include "validation/review_request.h"

#include "geometry/encoding.h"
#include "geometry/overlay.h"
#include "geometry/parameters.h"

namespace orvane::validation {
namespace {

constexpr HRESULT E_UNKNOWN_CATEGORY = ResultOf(0x80040203);
constexpr HRESULT E_BAD_REVIEW = ResultOf(0x80043730);

constexpr char kGeometries[] = "geometries", kPairs[] = "objectIdSketchGeometryPairs";
constexpr int32_t kMostSevere = 1, kUsualSeverity = 3, kLeastSevere = 5;

// By the codes of validationWriteErrorTypes.
constexpr struct {
  // Without a text the client's own words are the whole message.
  std::optional<Msg> text;
  bool needsMessage = false;
} kKinds[] = {{Msg::MissingFeature}, {Msg::AddFeature},  {Msg::ChangeSubtype, true}, {Msg::DeleteFeature},
              {Msg::MoveFeature},    {Msg::ReshapeArea}, {Msg::ReshapeLine},         {std::nullopt, true}};
// The kind indexes kKinds directly, so a word added to validationWriteErrorTypes needs its row
// here, at the same position.
static_assert(std::size(kKinds) == std::size(validationWriteErrorTypes));

// One that an error table can hold, and that has some extent.
bool IsValidGeometry(Shape shape) {
  // The shape is a copy: neither this polygon nor the simplified form reaches the error that is
  // stored.
  if (shape.type == GeometryType::Envelope) shape = PolygonShape(shape.Bounds());
  if (shape.type == GeometryType::Point) return !shape.IsEmpty();
  if (shape.type != GeometryType::Polyline && shape.type != GeometryType::Polygon) return false;
  try {
    Simplify(&shape);
    return !shape.IsEmpty();
  } catch (const HResultError&) {
    return false;
  }
}

// One element of "errorFeatures".
class EntryReader {
 public:
  EntryReader(WriteErrorsParams& parameters, IJSONObject* entry) : m_parameters(parameters), m_entry(entry) {}

  void Read(int32_t layerId) {
    At(c_errorType);
    const std::optional<int32_t> kind =
        CodeOfNoCase(validationWriteErrorTypes, TakeMember<String>(m_entry, c_errorType));
    if (!kind) Fail(E_BAD_REVIEW);
    m_parameters.category == RuleKind::PlaceReview ? ReadPlaces() : ReadRows();

    At(c_errorMessage);
    const String message = ReadMessage(*kind);
    At(c_severity);
    const int32_t severity = Has(c_severity) ? TakeMember<int32_t>(m_entry, c_severity) : kUsualSeverity;
    for (ReviewError& error : m_errors) {
      error.writeErrorType = *kind;
      // A severity out of range is replaced, not refused: 5 stays 5, while 0 or 6 becomes 3.
      error.severity = severity >= kMostSevere && severity <= kLeastSevere ? severity : kUsualSeverity;
      error.message = message;
      m_parameters.errors.push_back({layerId, std::move(error)});
    }
  }

 private:
  // A key with an explicit null counts as not given.
  bool Has(std::string_view key) const { return m_entry->Kind(key) > JSONKind::null; }

  // What the next failure is about.
  void At(std::string_view key) { m_parameters.badPart = key; }

  String ReadMessage(int32_t kind) const {
    const auto& [text, needsMessage] = kKinds[kind];
    String given;
    if (needsMessage || Has(c_errorMessage)) given = TakeMember<String>(m_entry, c_errorMessage);
    // Other people's clients show it.
    Take(m_entry, c_errorMessage, &given);
    const String message(text ? MessageFormat(*text) : "");
    // Words that merely repeat the fixed text, in whatever case, are not doubled. Other words
    // follow it, as in "text : words".
    return EqualNoCase(given, message) ? message : message + (text ? " : " : "") + given;
  }

  void ReadPlaces() {
    At(kGeometries);
    const auto places = TakeMember<ComPtr<IJSONArray>>(m_entry, kGeometries);
    for (int32_t i = 0; i < places->Count(); ++i) {
      // Nulls are passed over, but another element that is no object refuses the whole request.
      if (places->Kind(i) == JSONKind::null) continue;
      ComPtr<IJSONObject> place;
      if (!places->Get(i, &place)) Fail(E_BAD_REVIEW);
      AddWithShape(std::nullopt, place);
    }
    RefuseInvalid(kGeometries);
  }

  void ReadRows() {
    for (const char* key : {c_objectIds, kPairs}) {
      At(key);
      // A wrong type is refused first, so that the test below has to deal with nothing but given
      // or not given.
      if (Has(key) && m_entry->Kind(key) != JSONKind::array) Fail(E_PARAMETER_VALUE);
    }
    At(Format("%s|%s", c_objectIds, kPairs));
    // Exactly one of the two must be given: both together are E_BAD_REVIEW, neither is
    // E_PARAMETER_MISSING.
    if (Has(c_objectIds) == Has(kPairs)) Fail(Has(kPairs) ? E_BAD_REVIEW : E_PARAMETER_MISSING);
    if (Has(kPairs)) return ReadSketches();
    At(c_objectIds);
    for (const int64_t id : TakeList<int64_t>(m_entry, c_objectIds)) m_errors.push_back({.objectId = id});
  }

  void ReadSketches() {
    // An empty part is still a value, so Begin reports it and does not fall back to badKey.
    At({});
    std::vector<ComPtr<IJSONObject>> pairs;
    if (Failed(GuardedOut(&pairs, [&] { return TakeList<ComPtr<IJSONObject>>(m_entry, kPairs); }))) Fail(E_FAIL);
    for (const ComPtr<IJSONObject>& pair : pairs) {
      At({});
      const auto id = Member<int64_t>(pair, c_objectId);
      const auto sketch = Member<ComPtr<IJSONObject>>(pair, c_geometry);
      if (!id || !sketch) Fail(E_FAIL);
      At(c_geometry);
      AddWithShape(id, *sketch);
    }
    RefuseInvalid(c_geometry);
  }

  void AddWithShape(std::optional<int64_t> objectId, IJSONObject* json) {
    Shape shape;
    if (!Readable(GuardedOut(&shape, [&] { return ReadShape(json, GeometryType::Any); }))) Fail(E_BAD_REVIEW);
    // A shape that can be read but not used is noted as the client sent it, and reading goes on to
    // find the others. JSON that is no shape has ended the request above.
    if (!IsValidGeometry(shape)) return m_invalid.push_back(json->ToText());
    m_errors.push_back({.objectId = objectId, .place = std::move(shape)});
  }

  // All at once, so that the client can mend them at once.
  void RefuseInvalid(std::string_view key) {
    if (m_invalid.empty()) return;
    At(Format("%s: [(%s)]", key, Join(m_invalid, "), (")));
    Fail(E_INVALID_GEOMETRY);
  }

  WriteErrorsParams& m_parameters;
  IJSONObject* m_entry;
  // Those of this entry alone; kind, severity and message are missing until the end of Read.
  std::vector<ReviewError> m_errors;
  std::vector<String> m_invalid;
};

constexpr ParameterName kSketchNames[] = {{c_objectId}, {c_geometry, kShapeNames}, {kAnyName}};
constexpr ParameterName kEntryNames[] = {{c_errorType}, {c_errorMessage},           {c_severity},
                                         {c_objectIds}, {kGeometries, kShapeNames}, {kPairs, kSketchNames},
                                         {kAnyName}};

}  // namespace

constinit const ParameterName kErrorNames[] = {{c_id}, {c_errorFeatures, kEntryNames}, {kAnyName}};

bool ReadCategory(WriteErrorsParams& parameters, std::string_view key) {
  return Code<&WriteErrorsParams::category, validationErrorCategories, Case::Ignored, E_UNKNOWN_CATEGORY>(parameters,
                                                                                                          key);
}

void ReadErrors(WriteErrorsParams& parameters, std::string_view key) {
  for (const auto& layer : TakeList<ComPtr<IJSONObject>>(parameters.input, key)) {
    parameters.badPart = c_id;
    // Stored before the entries are read: a layer without errors is kept as well, and the entries
    // take their layer id from the back of this list.
    parameters.layerIds.push_back(TakeMember<int32_t>(layer, c_id));
    parameters.badPart = c_errorFeatures;
    for (const auto& entry : TakeList<ComPtr<IJSONObject>>(layer, c_errorFeatures))
      EntryReader(parameters, entry).Read(parameters.layerIds.back());
  }
  // Otherwise a failure in a later parameter would be reported with the last part read here.
  parameters.badPart.reset();
}

}  // namespace orvane::validation
