/*
 * Gathers what the map's layers show into one entry for each class, as the measure of which errors
 * a caller may see. Read takes the layers in turn, passes over the error tables, and has Add start
 * an entry or merge the layer into the one with the same table name. Find and GetFloorLayers
 * answer from what Read has collected, so Read comes first.
 */
#include "validation/published_classes.h"

#include <algorithm>

#include "map/row_access.h"

namespace orvane::validation {

void PublishedClasses::Read(const SiblingServer& server, IValidation* validation) {
  const ComPtr<ISpatialReference> reference = validation->GetErrorTable(ErrorType::Point)->GetSpatialReference();
  for (const auto& [layerId, table] : server.Tables().ByLayerId()) {
    if (ErrorTypeOfTable(table->Name())) continue;
    const VisibleRows rows(server.Map(), layerId, reference);
    const LayerView& view = rows.View();
    const RowAccess updatable = GetRowAccess(view.layer, CurrentCaller(), Access::Update);
    Add(view, Condition(updatable.ownership), rows.OutputReference());
  }
}

void PublishedClasses::Add(const LayerView& view, const Condition& updatable, ISpatialReference* errorReference) {
  const String& name = view.table->Name();
  auto published = std::ranges::find(m_classes, name, &PublishedClass::name);
  if (published == m_classes.end()) {
    published = m_classes.insert(published, {name, view.restriction, updatable, errorReference});
  } else if (published->where.IsEmpty() || view.restriction.IsEmpty()) {
    // An empty restriction means all rows, so the union is unrestricted too. "A = 1" and then ""
    // gives "", and a later "B = 2" leaves it so.
    published->where = {};
  } else {
    // "A = 1" and "B = 2" give "(A = 1) OR (B = 2)"; the brackets keep an OR or AND inside either
    // part together.
    published->where = Format("(%s) OR (%s)", published->where.Text(), view.restriction.Text());
    published->where.SetDates(view.dates);
  }
  published->showsShape &= view.published.FindType(FieldType::Geometry) >= 0;
  published->showsGlobalId &= view.published.FindType(FieldType::GlobalID) >= 0;
  // Where rows are private, nobody reads another name there than his own.
  const bool hasPrivateRows = view.layer->Ownership().enabled && !view.layer->Ownership().othersMayQuery;
  published->showsCreator &= hasPrivateRows || view.published.Find(view.table->Info()->tracking.creator) >= 0;

  const String& floorField = view.layer->Info().floorField;
  const bool isFirst = std::ranges::count(m_floorFields, name, &std::pair<String, String>::first) == 0;
  if (isFirst && !floorField.empty() && view.published.Find(floorField) >= 0)
    m_floorFields.emplace_back(name, floorField);
}

const PublishedClass* PublishedClasses::Find(std::string_view name) const {
  const auto found = std::ranges::find(m_classes, name, &PublishedClass::name);
  // The pointer goes into m_classes, so it holds no longer than until Add inserts another class.
  return found == m_classes.end() ? nullptr : &*found;
}

std::vector<FloorLayer> PublishedClasses::GetFloorLayers(IWorkspace* version) const {
  std::vector<FloorLayer> layers;
  for (const auto& [name, field] : m_floorFields) {
    FloorLayer& layer = layers.emplace_back();
    layer.table = version->OpenTable(name);
    // The position is looked up in the table of this version, since just the field's name was
    // kept.
    layer.floorField = layer.table->Info()->fields.Find(field);
  }
  return layers;
}

}  // namespace orvane::validation
