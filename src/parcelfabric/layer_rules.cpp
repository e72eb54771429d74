/*
 * Holds a request to the rules of the map's layers: which features the caller can reach, which
 * fields are hidden or read-only, and which values may be written. Rules belong to layers while
 * the checks work with class names, so they look up the layers that show a class; layer ids must
 * have been replaced by class names before. A broken rule is thrown as an error. The attribute
 * overrides are rewritten in place, dates among them, so a request must pass through here only
 * once.
 */
#include "parcelfabric/layer_rules.h"

#include <map>
#include <set>

#include "base/caller.h"
#include "edit/rows/client_rows.h"
#include "layer/query_preparation.h"
#include "layer/time_fields.h"
#include "networks/windows.h"
#include "sibling/edit_rules.h"

namespace orvane::parcelfabric {
namespace {

using Layers = std::vector<const GraphicFeatureLayer*>;

// The global ids that a request names, by class.
std::map<String, std::vector<String>> NamedFeatures(const Parameters& p, const String& pointClass,
                                                    const String& recordClass) {
  std::map<String, std::vector<String>> ids;
  const auto add = [&](const ParcelReference& feature) {
    // The null GUID stands for a feature that the request does not name.
    if (feature.id != kNullGuid) ids[feature.layer].push_back(GuidText(feature.id));
  };
  for (const Parcels& list : {p.parcels, p.clippingParcels, p.sourceParcelFeatures.value_or(Parcels())}) {
    for (const ParcelReference& feature : list) add(feature);
  }
  add(p.divideParcel);
  add(p.transferParcelFeature.value_or(ParcelReference()));
  for (const Guid& point : p.points) add({point, pointClass});
  add({p.locationPointGuid, pointClass});
  for (const Guid& record : {p.record, p.sourceRecord, p.targetRecord}) add({record, recordClass});
  return ids;
}

// Keeps a reference to the server, which must outlive it, and its own copies of what it needs from
// the fabric. The ParcelType pointers that its methods pass around lead into m_types, which is
// const so that they stay valid.
class LayerRules {
 public:
  LayerRules(const SiblingServer& server, IParcelFabric* fabric)
      : m_server(server), m_types(parcels::ParcelTypesOf(fabric)) {
    const ComPtr<ITable> points = fabric->GetClass(ClassRole::ParcelPoints);
    m_version = fabric->GetWorkspace();
    m_pointClass = points->Name();
    m_recordClass = fabric->GetClass(ClassRole::Records)->Name();
  }

  void CheckRows(const Parameters& p) const {
    for (const auto& [className, ids] : NamedFeatures(p, m_pointClass, m_recordClass)) CheckReach(className, ids);
  }

  void CheckFields(const Parameters& p) const {
    for (const FieldMapEntry& entry : p.parcelFieldMap) {
      // A source field must not be hidden, since its values are read; a target field must be
      // editable as well.
      RefuseHiddenField(m_server, entry.sourceLayer, entry.sourceField);
      CheckTarget(entry.targetLayer, entry.targetField);
    }
    const String target = TargetOf(p);
    if (!p.updateField.empty()) CheckTarget(target, p.updateField);
    RefuseHiddenValues(m_server, target, p.attributeOverrides);
  }

  void CheckCopies(const Parameters& p) const {
    // A set, so that many parcels of one type are checked once. It may hold a null for a class
    // that belongs to no type, which is skipped below.
    std::set<const ParcelType*> named;
    for (const ParcelReference& parcel : p.parcels) named.insert(TypeOf(parcel.layer));
    for (const ParcelType* type : named) {
      // A transfer brings only its lines into the type of the named parcels.
      const ParcelType* from = p.transferParcelFeature ? TypeOf(p.transferParcelFeature->layer) : type;
      const ParcelType* to = p.transferParcelFeature ? type : TypeOf(TargetOf(p));
      if (!from || !to || from == to) continue;
      // Where the request does not say, polygon attributes are copied except in a transfer, and
      // line attributes in both cases.
      if (p.useSourcePolygonAttributes.value_or(!p.transferParcelFeature)) CheckCopy(from->polygons, to->polygons);
      if (p.useSourceLineAttributes.value_or(true)) CheckCopy(from->lines, to->lines);
    }
  }

  void ScreenOverrides(const Parameters& p) const {
    if (!p.attributeOverrides) return;
    const Layers layers = LayersOf(TargetOf(p));
    // The layers share one set of overrides, so each of them screens what the one before it has
    // left.
    for (const GraphicFeatureLayer* layer : layers) {
      for (int32_t i = 0; i < p.attributeOverrides->Count(); ++i) {
        String name;
        Variant value, harmless;
        ThrowIfFailed(p.attributeOverrides->GetAt(i, &name, &value));
        const int field = FindField(*layer, name);
        if (field < 0) continue;
        RefuseReadOnly(*layer, name, E_INVALIDARG);
        const HRESULT screened = ScreenMarkup(*layer, field, value, &harmless);
        // Only S_OK writes the screened value back; another success code leaves the client's value
        // in place.
        ThrowIfFailed(screened == S_OK ? p.attributeOverrides->SetProperty(name, harmless) : screened);
        // The next layer would move the date again.
        if (layer != layers.front()) continue;
        const std::vector<DateWay> ways = FindDateWays(*layer, {&layer->fields.published[field], 1});
        if (!ways.empty()) ThrowIfFailed(p.attributeOverrides->SetProperty(name, ways[0].Store(value)));
      }
    }
  }

 private:
  Layers LayersOf(std::string_view className) const {
    Layers layers;
    for (const int32_t id : m_server.Tables().LayerIdsOf(className)) {
      if (const GraphicFeatureLayer* layer = FindServedLayer(m_server.Map(), id)) layers.push_back(layer);
    }
    return layers;
  }

  // -1 for one that the layer does not show.
  static int FindField(const GraphicFeatureLayer& layer, std::string_view name) {
    const int field = layer.fields.published.Find(name);
    // The property infos may be fewer than the published fields. A field past their end counts as
    // not shown, which also keeps the index in range for the callers.
    return field < std::ssize(layer.fields.propertyInfos) ? field : -1;
  }

  static void RefuseReadOnly(const GraphicFeatureLayer& layer, std::string_view name, HRESULT code) {
    const int field = FindField(layer, name);
    if (field >= 0 && !layer.fields.propertyInfos[field].editable)
      Fail(code, Format("Field %s is not editable.", name));
  }

  void CheckTarget(std::string_view className, std::string_view field) const {
    RefuseHiddenField(m_server, className, field);
    // One layer in which the field is read-only is enough for a refusal, even where another layer
    // would allow the edit.
    for (const GraphicFeatureLayer* layer : LayersOf(className)) RefuseReadOnly(*layer, field, E_FIELD_READ_ONLY);
  }

  // By either of its classes; null for any other.
  const ParcelType* TypeOf(std::string_view className) const {
    for (const ParcelType& type : m_types) {
      for (IFeatureClass* own : {type.polygons.Get(), type.lines.Get()}) {
        if (own && EqualNoCase(own->Name(), className)) return &type;
      }
    }
    return nullptr;
  }

  // The class into which the client's values go. The layer of a type's lines stands for its polygons too.
  String TargetOf(const Parameters& p) const {
    if (!p.targetParcelType) return m_pointClass;
    const ParcelType* type = TypeOf(*p.targetParcelType);
    // The polygons' class is the answer for either class of a type; a name that belongs to no type
    // is given back unchanged.
    return type && type->polygons ? String(type->polygons->Name()) : *p.targetParcelType;
  }

  // As in an edit by id. One layer is enough: a map may show current and retired parcels in two.
  void CheckReach(const String& className, const std::vector<String>& ids) const {
    const Layers layers = LayersOf(className);
    std::vector<Condition> conditions;
    for (const GraphicFeatureLayer* layer : layers) {
      const PreparedQuery prepared =
          PrepareQuery(*layer, {{.userName = CurrentCaller().user}}, EditByIdRules(Access::Query));
      // An unrestricted layer shows the whole class, so none of the ids can be hidden.
      if (!prepared.isRestricted) return;
      conditions.push_back(prepared.filter->Value().where);
    }
    if (layers.empty()) return;
    // Starts with the ids that are in the table, from which each layer then strikes those it
    // shows. With A and B stored, only A shown and C in no row, B is left over and refused; C is
    // not refused here, as it was never in the set.
    std::set<String> hidden = IdsAmong(className, ids, {});
    for (const Condition& condition : conditions) {
      for (const String& id : IdsAmong(className, ids, condition)) hidden.erase(id);
    }
    if (!hidden.empty()) Fail(E_NOT_FOUND, Format("'%s' has no feature %s.", className, *hidden.begin()));
  }

  std::set<String> IdsAmong(const String& className, const std::vector<String>& ids, const Condition& where) const {
    const ComPtr<ITable> table = m_version->OpenTable(className);
    const TableInfoPtr info = table->Info();
    std::set<String> found;
    // In a class without a global id field nothing is found, so the caller has nothing to refuse.
    if (info->globalId < 0) return found;
    const String& field = info->fields[info->globalId].name;
    ForEachRow(table, {.where = where, .keyField = field, .keys = {ids.begin(), ids.end()}},
               [&](IRow* row) { found.emplace(ValueIn(row, field).Text()); });
    return found;
  }

  // Values go from class to class by the names of their fields. Either class may be null.
  void CheckCopy(ITable* from, ITable* to) const {
    if (!from || !to) return;
    for (const GraphicFeatureLayer* layer : LayersOf(to->Name())) {
      for (const Field& field : layer->fields.published) {
        // Only fields that the target's layer lets clients edit are looked at. If it has such a
        // field 'Notes', a hidden 'Notes' in the source is refused, since the copy would show its
        // values.
        const bool isCopied = field.editable && field.type != FieldType::Geometry && field.type != FieldType::GlobalID;
        if (isCopied) RefuseHiddenField(m_server, from->Name(), field.name);
      }
    }
  }

  const SiblingServer& m_server;
  const std::vector<ParcelType> m_types;
  ComPtr<IWorkspace> m_version;
  String m_pointClass, m_recordClass;
};

}  // namespace

void HeedLayerRules(const SiblingServer& server, IParcelFabric* fabric, const Parameters& parameters) {
  // Hidden and read-only targets are refused before the overrides are rewritten.
  const LayerRules rules(server, fabric);
  rules.CheckFields(parameters);
  rules.CheckCopies(parameters);
  rules.ScreenOverrides(parameters);
  rules.CheckRows(parameters);
}

}  // namespace orvane::parcelfabric
