/*
 * Turns the rows that clients send into checked values and writes them to the table. The
 * ClientRows constructor gathers the layer's settings and the options of the call into one
 * mapping, with which m_mapper then checks and writes each row. Validate has to come before Write
 * and with the same object, since it may replace the object's properties by a copy with harmless
 * texts. ScreenMarkup decides on a single value.
 */
#include "edit/rows/client_rows.h"

#include <limits>

#include "base/markup.h"
#include "com/error_info.h"
#include "edit/rows/edit_steps.h"
#include "layer/query_preparation.h"
#include "layer/time_fields.h"

namespace orvane {
namespace {

ComPtr<IPropertySet> CopyProperties(IPropertySet* from) {
  ComPtr<IPropertySet> copy;
  ThrowIfFailed(CreatePropertySet(copy.Out()));
  for (const auto& [name, value] : from->Items()) ThrowIfFailed(copy->SetProperty(name, value));
  return copy;
}

// A client that knows no curves would write back the straight segments that it was given in their place.
bool MayUpdateCurves(const LayerSettings& settings, const EditOptions& options) {
  // If updates with curves are allowed but kept to true curve clients, a call without
  // trueCurveClient gets false; without that limit it gets true.
  return settings.allowTrueCurveUpdates &&
         (options.trueCurveClient || !settings.onlyAllowTrueCurveUpdatesByTrueCurveClients);
}

}  // namespace

ComPtr<ISpatialReference> SetupInputReference(const GraphicFeatureLayer& layer, std::string_view method,
                                              ISpatialReference* given, const EditOptions& options) {
  ComPtr<ISpatialReference> input = given;
  // An unusable reference is no error: the coordinates are then taken to be in the map's
  // reference.
  if (!IsUsable(given)) {
    LogStep(method,
            "Invalid Spatial Reference in the input for the operation on Layer: %s. Using Map's Spatial Reference.",
            layer.name);
    input = MapReferenceOf(layer);
  }
  const HRESULT result = Guarded([&] { SetupGeoTransformation(layer, options.datumTransformation, input); });
  // Only an invalid argument is put down to the datum transformation; other failures pass on
  // unchanged below.
  if (result == E_INVALIDARG) {
    Fail(LogAndRefuse(E_FAIL, method, "Invalid Datum Transformation in the input for the operation on Layer: %s.",
                      layer.name));
  }
  ThrowIfFailed(result);
  return input;
}

// S_FALSE means that the value can be used as it is and harmless is untouched, S_OK that harmless
// holds the encoded text, and a failure that the value is refused. Callers must tell the first two
// apart or pass the value itself as harmless.
HRESULT ScreenMarkup(const GraphicFeatureLayer& layer, int field, const Variant& value, Variant* harmless) {
  const PropertyInfo& info = layer.fields.propertyInfos[field];
  const bool isExempt = layer.protection.allFieldsTrusted || info.trusted || info.type != FieldType::String;
  if (isExempt || !info.editable || !value.IsText() || IsSafeText(value.Text())) return S_FALSE;
  // Rejecting goes before encoding, so with this setting no text is changed silently.
  if (layer.protection.xssRejectInvalidInput) return Refuse(E_INVALIDARG, Message(Msg::UntrustedHtml, info.name));
  *harmless = EncodeMarkup(value.Text());
  return S_OK;
}

ClientRows::ClientRows(const GraphicFeatureLayer& layer, Purpose purpose, std::string_view method, ITable* table,
                       const EditSource& source, const EditOptions& options)
    : m_layer(layer), m_purpose(purpose) {
  const LayerSettings& settings = layer.settings;
  RowMapping how;
  how.published = layer.fields.published;
  // Whether a client's global id counts is the add's decision.
  for (Field& field : how.published) field.editable &= field.type != FieldType::GlobalID;
  how.geometryType = layer.geometry.geometryType;
  // NaN stands for no default z.
  how.defaultZ = settings.zDefault.value_or(std::numeric_limits<double>::quiet_NaN());
  how.insert = purpose == Purpose::Add;
  // An update without the right to change geometry still writes the attributes; only the shape is
  // left out.
  how.skipShape = layer.IsTable() || (!how.insert && !settings.allowGeometryUpdates);
  // An add has no stored curves that could be lost, so the limits on updates do not apply to it.
  how.trueCurves = how.insert || MayUpdateCurves(settings, options);
  how.allowNoM = settings.allowUpdateWithoutMValues;
  if (!layer.IsTable()) how.reference = SetupInputReference(layer, method, source.spatialReference, options);
  if (!options.datesAsStored) how.dates = FindDateWays(layer, table->Info()->fields, source.timeReference);
  // The mapper is set up last, when the mapping is complete.
  ThrowIfFailed(m_mapper.Init(table, how));
}

// The properties are the source's, so a harmless text goes into a copy.
HRESULT ClientRows::Screen(DataObject* object, IRow* stored) const {
  if (!object->properties || m_layer.protection.allFieldsTrusted) return S_OK;
  // Keeps the original set alive for the loop, even after the object has been given a copy.
  const ComPtr<IPropertySet> given = object->properties;
  for (const auto& [name, value] : given->Items()) {
    if (!value.IsText() || IsSafeText(value.Text())) continue;
    const int field = m_layer.fields.published.Find(name);
    // The published fields can reach beyond propertyInfos, and such a field has no entry to screen
    // it by.
    if (field < 0 || field >= std::ssize(m_layer.fields.propertyInfos)) continue;
    // What another program has stored is no input.
    if (const int column = stored ? stored->GetFields().Find(name) : -1; column >= 0 && stored->Shows(column, value)) {
      continue;
    }
    Variant harmless;
    const HRESULT screened = ScreenMarkup(m_layer, field, value, &harmless);
    RETURN_IF_FAILED(screened);
    if (screened == S_FALSE) continue;
    // Equal pointers mean that no copy exists yet. With two texts to encode, the first makes the
    // copy and the second goes into the same one.
    if (object->properties.Get() == given.Get()) object->properties = CopyProperties(given);
    RETURN_IF_FAILED(object->properties->SetProperty(name, harmless));
  }
  return S_OK;
}

HRESULT ClientRows::Validate(DataObject* object, IRow* stored, EditError* error) {
  const HRESULT screened = Screen(object, stored);
  if (Succeeded(screened)) return m_mapper.Check(object->properties, object->geometry, stored, error);
  *error = ErrorOf(m_purpose == Purpose::Add ? EditErrorKind::NotAdded : EditErrorKind::NotUpdated);
  // Prefers the reason that the screening gave, such as the name of the field, over the general
  // text.
  if (const std::optional<ErrorInfo> info = TakeErrorInfo()) error->text = info->description;
  return Refuse(screened, error->text);
}

// Does no screening of its own, so it must get an object that Validate has accepted.
HRESULT ClientRows::Write(const DataObject& object, IRow* row, EditError* error) {
  return m_mapper.Write(object.properties, object.geometry, row, error);
}

// The view points into the object's properties and must not outlive them; it is empty if there is
// no such value.
std::string_view GetGlobalIdValue(const GraphicFeatureLayer& layer, const DataObject& object) {
  const Variant* value = object.properties ? object.properties->Find(layer.fields.globalIdPropName) : nullptr;
  return value ? value->Text() : std::string_view();
}

int64_t GetObjectIdValue(const GraphicFeatureLayer& layer, const DataObject& object) {
  // An absent id gives -1.
  return Property<int64_t>(object.properties, layer.fields.oidPropName).value_or(-1);
}

}  // namespace orvane
