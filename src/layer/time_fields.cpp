/*
 * Fills the time part of a layer from its map and tells how its dates are converted for a client.
 * InitializeTimeMetadata comes first: InitializeDateFields leaves out the start and end fields
 * whose names it has stored. The conversions kept in `layer.time.dates` then serve both the
 * schema, whose domains and defaults are rewritten here, and the rows, through FindDateWays, so
 * that the two agree.
 */
#include "layer/time_fields.h"

#include "geodatabase/dates.h"
#include "map/map_layer.h"
#include "module/log.h"

namespace orvane {
namespace {

// What the schema says of dates goes out as the rows do.
void TellSchemaInUtc(GraphicFeatureLayer& layer) {
  // InUtc hands back the same pointer when it has nothing to convert, and the layer's fields and
  // types then stay as they are.
  const TableInfoPtr info = layer.source.table->Info(), told = InUtc(info, layer.time.dates);
  if (told == info) return;
  for (PropertyInfo& field : layer.fields.propertyInfos) {
    const int position = told->fields.Find(field.name);
    field.domain = told->fields[position].domain;
    field.defaultValue = told->fields[position].defaultValue;
  }
  for (DataObjectType& type : layer.types.types) {
    // A type whose id is not an integer is looked up under code -1.
    const std::optional<int64_t> code = type.typeId.AsInteger();
    for (FieldDomain& field : type.domains) {
      // An entry without a domain stays without one, whatever the table has for that field.
      if (!field.info.domain) continue;
      field.info.domain = told->DomainOf(told->fields.Find(field.field), static_cast<int32_t>(code.value_or(-1)));
    }
  }
}

}  // namespace

void InitializeTimeMetadata(GraphicFeatureLayer& layer) {
  LayerTimeInfo& time = layer.time;
  IMapServer* map = layer.source.mapServer;
  time.isTimeReferenceUnknown = map->DatesInUnknownTimeZone();
  time.dateFieldsTimeReference = map->GetTimeReference(layer.id);
  if (!time.isTimeReferenceUnknown) {
    time.preferredTimeReference = map->GetPreferredTimeReference(layer.id);
  }

  const LayerTime& ofMap = layer.source.mapLayer->Definition().time;
  // The start field alone decides: a map that sets just an end field gives a layer without time
  // support.
  time.supportsTime = !ofMap.start.empty();
  time.startTimeFieldName = ofMap.start;
  time.endTimeFieldName = ofMap.end;
  time.trackIdFieldName = ofMap.track;
  time.timeReference = TimeReferenceOf(ofMap.timeZone);
  time.timeInterval = ofMap.interval;
  time.timeIntervalUnits = ofMap.units;

  // The time extent is read late, so a misspelt name would else show only in some later request.
  const TableInfoPtr info = layer.source.table->Info();
  for (const String& field : {time.startTimeFieldName, time.endTimeFieldName}) {
    // An empty name is a setting that the map leaves out, so it passes. The end field is checked
    // even where there is no start field.
    if (field.empty() || info->fields.Find(field) >= 0) continue;
    Fail(E_NO_SUCH_FIELD, Format("%s has no time field %s.", layer.DataSourceTypeAndName(), field));
  }
}

void InitializeDateFields(GraphicFeatureLayer& layer) {
  const Tracking& tracking = layer.tracking.editorTrackingInfo;
  for (const Field& field : layer.fields.published) {
    if (field.type != FieldType::Date || IsTimeField(layer, field.name)) continue;
    // With tracking in UTC these two fields are left off the list; without it they are listed like
    // other dates.
    if (tracking.utc && (EqualNoCase(field.name, tracking.created) || EqualNoCase(field.name, tracking.edited))) {
      continue;
    }
    layer.time.dateFields.insert(field.name);
  }
  // Must be set before the next call, which converts the schema by it.
  layer.time.dates = layer.source.mapLayer->GetDates();
  TellSchemaInUtc(layer);
  const std::vector<String> names(layer.time.dateFields.begin(), layer.time.dateFields.end());
  LogMessage(kLogStep, "GraphicFeatureLayer::InitializeDateFields", LogCode::DateFields,
             names.empty() ? Msg::NoDateFields : Msg::DateFields, layer.KindWord(), layer.name, Join(names, ", "));
}

bool IsTimeField(const GraphicFeatureLayer& layer, std::string_view name) {
  // Without the first test an empty name would match a start or end field that is not set.
  return !name.empty() &&
         (EqualNoCase(name, layer.time.startTimeFieldName) || EqualNoCase(name, layer.time.endTimeFieldName));
}

std::vector<DateWay> FindDateWays(const GraphicFeatureLayer& layer, std::span<const Field> fields,
                                  ITimeReference* client) {
  if (layer.time.isTimeReferenceUnknown) return {};
  return kelvo::FindDateWays(fields, layer.time.dates, DateZone::Of(client));
}

ITimeReference* ZoneOfNativeAnswer(const GraphicFeatureLayer& layer, ITimeReference* client) {
  // A client's zone wins. Without one, a layer with conversions answers in the stored zone, and a
  // layer without them returns the null client, thus UTC.
  return client || !layer.time.dates ? client : layer.time.dateFieldsTimeReference.Get();
}

}  // namespace orvane
