#include "validation/review_request.h"

#include "geometry/encoding.h"
#include "geometry/overlay.h"

namespace orvane::validation {
namespace {

constexpr HRESULT E_UNKNOWN_CATEGORY = ResultOf(0x80040203);
constexpr HRESULT E_BAD_REVIEW = ResultOf(0x80043730);

constexpr char kGeometries[] = "geometries", kPairs[] = "objectIdSketchGeometryPairs";
constexpr int32_t kMostSevere = 1, kUsualSeverity = 3, kLeastSevere = 5;

// By the codes of validationWriteErrorTypes.
constexpr struct {
  std::optional<Msg> text;
  bool needsMessage = false;
} kKinds[] = {{Msg::MissingFeature}, {Msg::AddFeature},  {Msg::ChangeSubtype, true}, {Msg::DeleteFeature},
              {Msg::MoveFeature},    {Msg::ReshapeArea}, {Msg::ReshapeLine},         {std::nullopt, true}};

// One that an error table can hold, and that has some extent.
bool IsValidGeometry(Shape shape) {
  if (shape.type == GeometryType::Envelope) shape = PolygonShape(shape.Bounds());
  if (shape.type == GeometryType::Point) return !shape.IsEmpty();
  const bool isDrawn = shape.type == GeometryType::Polyline || shape.type == GeometryType::Polygon;
  return isDrawn && Readable(Simplify(&shape)) && !shape.IsEmpty();
}

// One element of "errorFeatures". Each failure names its key.
class EntryReader {
 public:
  EntryReader(WriteErrorsParams& parameters, IJSONObject* entry) : m_parameters(parameters), m_entry(entry) {}

  HRESULT Read(int32_t layerId) {
    String word;
    RETURN_IF_FAILED(At(c_errorType, TakeMember(m_entry, c_errorType, &word)));
    const std::optional<int32_t> kind = CodeOfNoCase(validationWriteErrorTypes, word);
    if (!kind) return At(c_errorType, E_BAD_REVIEW);
    RETURN_IF_FAILED(m_parameters.category == RuleKind::PlaceReview ? ReadPlaces() : ReadRows());

    String message;
    int32_t severity = kUsualSeverity;
    RETURN_IF_FAILED(At(c_errorMessage, ReadMessage(*kind, &message)));
    if (Has(c_severity)) RETURN_IF_FAILED(At(c_severity, TakeMember(m_entry, c_severity, &severity)));
    for (ReviewError& error : m_errors) {
      error.writeErrorType = *kind;
      error.severity = severity >= kMostSevere && severity <= kLeastSevere ? severity : kUsualSeverity;
      error.message = message;
      m_parameters.errors.push_back({layerId, std::move(error)});
    }
    return S_OK;
  }

 private:
  bool Has(std::string_view key) const { return m_entry->Kind(key) > JSONKind::null; }

  HRESULT At(std::string_view key, HRESULT result) {
    if (Failed(result)) m_parameters.badPart = key;
    return result;
  }

  HRESULT ReadMessage(int32_t kind, String* message) const {
    const auto& [text, needsMessage] = kKinds[kind];
    String given;
    if (needsMessage || Has(c_errorMessage)) RETURN_IF_FAILED(TakeMember(m_entry, c_errorMessage, &given));
    // Other people's clients show it.
    RETURN_IF_FAILED(Take(m_entry, c_errorMessage, &given));
    *message = text ? MessageFormat(*text) : "";
    if (!EqualNoCase(given, *message)) *message += text ? " : " + given : given;
    return S_OK;
  }

  HRESULT ReadPlaces() {
    ComPtr<IJSONArray> places;
    RETURN_IF_FAILED(At(kGeometries, TakeMember(m_entry, kGeometries, &places)));
    for (int32_t i = 0; i < places->Count(); ++i) {
      if (places->Kind(i) == JSONKind::null) continue;
      ComPtr<IJSONObject> place;
      if (places->Get(i, place.Out()) != S_OK) return At(kGeometries, E_BAD_REVIEW);
      RETURN_IF_FAILED(At(kGeometries, AddWithShape(std::nullopt, place)));
    }
    return RefuseInvalid(kGeometries);
  }

  HRESULT ReadRows() {
    for (const char* key : {c_objectIds, kPairs}) {
      if (Has(key) && m_entry->Kind(key) != JSONKind::array) return At(key, E_PARAMETER_VALUE);
    }
    if (Has(c_objectIds) == Has(kPairs))
      return At(Format("%s|%s", c_objectIds, kPairs), Has(kPairs) ? E_BAD_REVIEW : E_PARAMETER_MISSING);
    if (Has(kPairs)) return ReadSketches();
    std::vector<int64_t> ids;
    RETURN_IF_FAILED(At(c_objectIds, TakeList(m_entry, c_objectIds, &ids)));
    for (const int64_t id : ids) m_errors.push_back({.objectId = id});
    return S_OK;
  }

  HRESULT ReadSketches() {
    std::vector<ComPtr<IJSONObject>> pairs;
    if (Failed(TakeList(m_entry, kPairs, &pairs))) return At({}, E_FAIL);
    for (const ComPtr<IJSONObject>& pair : pairs) {
      const auto id = Member<int64_t>(pair, c_objectId);
      const auto sketch = Member<ComPtr<IJSONObject>>(pair, c_geometry);
      if (!id || !sketch) return At({}, E_FAIL);
      RETURN_IF_FAILED(At(c_geometry, AddWithShape(id, *sketch)));
    }
    return RefuseInvalid(c_geometry);
  }

  HRESULT AddWithShape(std::optional<int64_t> objectId, IJSONObject* json) {
    Shape shape;
    if (!Readable(ReadShape(json, GeometryType::Any, &shape))) return E_BAD_REVIEW;
    if (!IsValidGeometry(shape)) return json->ToText(&m_invalid.emplace_back());
    m_errors.push_back({.objectId = objectId, .place = std::move(shape)});
    return S_OK;
  }

  // All at once, so that the client can mend them at once.
  HRESULT RefuseInvalid(std::string_view key) {
    return m_invalid.empty() ? S_OK : At(Format("%s: [(%s)]", key, Join(m_invalid, "), (")), E_INVALID_GEOMETRY);
  }

  WriteErrorsParams& m_parameters;
  IJSONObject* m_entry;
  std::vector<ReviewError> m_errors;
  std::vector<String> m_invalid;
};

}  // namespace

HRESULT ReadCategory(WriteErrorsParams& parameters, std::string_view key) {
  return Code<&WriteErrorsParams::category, validationErrorCategories, Case::Ignored, E_UNKNOWN_CATEGORY>(parameters,
                                                                                                          key);
}

HRESULT ReadErrors(WriteErrorsParams& parameters, std::string_view key) {
  std::vector<ComPtr<IJSONObject>> layers;
  RETURN_IF_FAILED(TakeList(parameters.input, key, &layers));
  for (const ComPtr<IJSONObject>& layer : layers) {
    std::vector<ComPtr<IJSONObject>> entries;
    parameters.badPart = c_id;
    RETURN_IF_FAILED(TakeMember(layer, c_id, &parameters.layerIds.emplace_back()));
    parameters.badPart = c_errorFeatures;
    RETURN_IF_FAILED(TakeList(layer, c_errorFeatures, &entries));
    for (const ComPtr<IJSONObject>& entry : entries)
      RETURN_IF_FAILED(EntryReader(parameters, entry).Read(parameters.layerIds.back()));
  }
  parameters.badPart.reset();
  return S_OK;
}

}  // namespace orvane::validation
