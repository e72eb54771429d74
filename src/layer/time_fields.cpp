#include "layer/time_fields.h"

#include "map/map_layer.h"
#include "module/log.h"

namespace orvane {
namespace {

TimeTransformer CreateTransformer(std::span<const int> columns, ITimeReference* stored, ITimeReference* client,
                                  TimeDirection direction) {
  TimeTransformer transformer;
  if (direction == TimeDirection::FromClient) std::swap(stored, client);
  ThrowIfFailed(CreateTimeTransformer(columns, stored, client, transformer.Out()));
  return transformer;
}

// What the schema says of dates goes out as the rows do.
void TellSchemaInUtc(GraphicFeatureLayer& layer) {
  const TableInfoPtr info = layer.source.table->Info(), told = InUtc(info, layer.time.dates);
  if (told == info) return;
  for (PropertyInfo& field : layer.fields.propertyInfos) {
    const int position = told->fields.Find(field.name);
    field.domain = told->fields[position].domain;
    field.defaultValue = told->fields[position].defaultValue;
  }
  for (DataObjectType& type : layer.types.types) {
    const std::optional<int64_t> code = type.typeId.AsInteger();
    for (FieldDomain& field : type.domains) {
      if (!field.info.domain) continue;
      field.info.domain = told->DomainOf(told->fields.Find(field.field), static_cast<int32_t>(code.value_or(-1)));
    }
  }
}

}  // namespace

void InitializeTimeMetadata(GraphicFeatureLayer& layer, ITimeReference* ofService) {
  LayerTimeInfo& time = layer.time;
  IMapServer* map = layer.source.mapServer;
  time.isTimeReferenceUnknown = map->DatesInUnknownTimeZone();
  time.dateFieldsTimeReference = map->GetTimeReference(layer.id);
  if (!time.dateFieldsTimeReference) time.dateFieldsTimeReference = ofService;
  if (!time.isTimeReferenceUnknown) {
    time.preferredTimeReference = map->GetPreferredTimeReference(layer.id);
  }

  const LayerTime& ofMap = layer.source.mapLayer->Definition().time;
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
    if (field.empty() || info->fields.Find(field) >= 0) continue;
    Fail(E_NO_SUCH_FIELD, Format("%s has no time field %s.", layer.DataSourceTypeAndName(), field));
  }
}

void InitializeDateFields(GraphicFeatureLayer& layer) {
  const Tracking& tracking = layer.tracking.editorTrackingInfo;
  for (const Field& field : layer.fields.published) {
    if (field.type != FieldType::Date || IsTimeField(layer, field.name)) continue;
    if (tracking.utc && (EqualNoCase(field.name, tracking.created) || EqualNoCase(field.name, tracking.edited))) {
      continue;
    }
    layer.time.dateFields.insert(field.name);
  }

  // As they come out: the layer's time fields without a zone of their own are told as they are stored.
  std::vector<String> inUtc = UtcFields(tracking);
  if (!layer.time.timeReference) {
    inUtc.push_back(layer.time.startTimeFieldName);
    inUtc.push_back(layer.time.endTimeFieldName);
  }
  layer.time.dates =
      layer.time.isTimeReferenceUnknown ? nullptr : DateZone::Of(layer.time.dateFieldsTimeReference, std::move(inUtc));

  TellSchemaInUtc(layer);
  const std::vector<String> names(layer.time.dateFields.begin(), layer.time.dateFields.end());
  LogMessage(kLogStep, "GraphicFeatureLayer::InitializeDateFields", LogCode::DateFields,
             names.empty() ? Msg::NoDateFields : Msg::DateFields, layer.KindWord(), layer.name, Join(names, ", "));
}

bool IsTimeField(const GraphicFeatureLayer& layer, std::string_view name) {
  return !name.empty() &&
         (EqualNoCase(name, layer.time.startTimeFieldName) || EqualNoCase(name, layer.time.endTimeFieldName));
}

bool RequiresDateFieldsTimeTransformation(const GraphicFeatureLayer& layer) {
  return !layer.time.dateFields.empty() && layer.time.dateFieldsTimeReference && !layer.time.isTimeReferenceUnknown;
}

ITimeReference* ZoneOfAnswer(const GraphicFeatureLayer& layer, ITimeReference* client) {
  return client || !layer.time.dates ? client : layer.time.dateFieldsTimeReference.Get();
}

TimeTransformer CreateTimeAwareTimeTransformer(const GraphicFeatureLayer& layer, const Fields& fields,
                                               ITimeReference* client, TimeDirection direction) {
  const LayerTimeInfo& time = layer.time;
  std::vector<int> columns;
  for (int i = 0; i < fields.Count(); ++i) {
    if (fields[i].type == FieldType::Date && IsTimeField(layer, fields[i].name)) columns.push_back(i);
  }
  if (!time.supportsTime || time.isTimeReferenceUnknown || columns.empty()) return nullptr;
  return CreateTransformer(columns, time.timeReference, client, direction);
}

TimeTransformer CreateDateFieldsTransformer(const GraphicFeatureLayer& layer, const Fields& fields,
                                            ITimeReference* client, TimeDirection direction) {
  std::vector<int> columns;
  for (const String& name : layer.time.dateFields) {
    if (const int column = fields.Find(name); column >= 0) columns.push_back(column);
  }
  if (!RequiresDateFieldsTimeTransformation(layer) || columns.empty()) return nullptr;
  return CreateTransformer(columns, layer.time.dateFieldsTimeReference, client, direction);
}

TimeTransformer CreateStoringTransformer(const GraphicFeatureLayer& layer, const Field& field, ITimeReference* client) {
  return IsTimeField(layer, field.name)
             ? CreateTimeAwareTimeTransformer(layer, {field}, client, TimeDirection::FromClient)
             : CreateDateFieldsTransformer(layer, {field}, client, TimeDirection::FromClient);
}

}  // namespace orvane
