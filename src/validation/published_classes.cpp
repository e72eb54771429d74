#include "validation/published_classes.h"

#include <algorithm>

#include "map/row_access.h"

namespace orvane::validation {

HRESULT PublishedClasses::Read(const SiblingServer& server, IValidation* validation) {
  ComPtr<ITable> errors;
  ComPtr<ISpatialReference> reference;
  RETURN_IF_FAILED(validation->GetErrorTable(ErrorType::Point, errors.Out()));
  RETURN_IF_FAILED(errors->GetSpatialReference(reference.Out()));
  for (const auto& [layerId, table] : server.Tables().ByLayerId()) {
    if (ErrorTypeOfTable(table->Name())) continue;
    VisibleRows rows;
    RETURN_IF_FAILED(rows.Open(server.Map(), layerId, reference));
    RowAccess updatable;
    const LayerView& view = rows.View();
    RETURN_IF_FAILED(GetRowAccess(view.layer, CurrentCaller(), Access::Update, &updatable));
    Add(view, Condition(updatable.ownership), rows.OutputReference());
  }
  return S_OK;
}

void PublishedClasses::Add(const LayerView& view, const Condition& updatable, ISpatialReference* errorReference) {
  const String& name = view.table->Name();
  auto published = std::ranges::find(m_classes, name, &PublishedClass::name);
  if (published == m_classes.end()) {
    published = m_classes.insert(published, {name, view.restriction, updatable, errorReference});
  } else if (published->where.IsEmpty() || view.restriction.IsEmpty()) {
    published->where = {};
  } else {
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
  return found == m_classes.end() ? nullptr : &*found;
}

HRESULT PublishedClasses::GetFloorLayers(IWorkspace* version, std::vector<FloorLayer>* layers) const {
  for (const auto& [name, field] : m_floorFields) {
    FloorLayer& layer = layers->emplace_back();
    RETURN_IF_FAILED(version->OpenTable(name, layer.table.Out()));
    layer.floorField = layer.table->Info()->fields.Find(field);
  }
  return S_OK;
}

}  // namespace orvane::validation
