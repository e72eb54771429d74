#pragma once

#include <map>
#include <set>

#include "geodatabase/templates.h"
#include "geometry/projection.h"
#include "module/log.h"

// What all operations on shared templates start from.
namespace orvane {

class GraphicOrvane;

// The service's templates for one request: their store, and how datasets, relationships and texts look from outside.
class SharedTemplateManager {
 public:
  explicit SharedTemplateManager(GraphicOrvane& service);

  // Ascending; null for a dataset that the service does not show.
  const std::set<int32_t>* LayersOf(const std::optional<Guid>& dataset) const;
  // The null GUID for an unknown layer.
  Guid DatasetOf(int32_t layerId) const;

  // The service's rule for markup, on the way in and out. False refuses the text.
  bool ScreenInput(String* text) const;
  String ScreenedOutput(const std::optional<String>& text) const;

  // For shapes that come in the service's reference, and that go out in this one.
  DefinitionContext ForInput() const;
  DefinitionContext ForOutput(ISpatialReference* reference) const;
  // The client's reference with the map's transformation to the template's dataset.
  ComPtr<ISpatialReference> WithTransformation(ComPtr<ISpatialReference> client, const SharedTemplate& of) const;

  GraphicOrvane& service;
  TemplateStore store;
  // Only layers whose table is in the catalogue.
  std::map<int32_t, Guid> layerDatasets;

 private:
  DefinitionContext Context(ISpatialReference* reference, TextScreen screen) const;
  bool IsTrusted(const Guid& dataset, std::string_view field) const;
  // By one of the dataset's layers.
  bool IsPublished(const Guid& dataset, std::string_view field) const;

  std::map<Guid, std::set<int32_t>> m_datasetLayers;
};

// Its owner, the service's owner, and everybody for one that was stored by nobody in particular.
bool MayChange(const SharedTemplate& stored);
// The same, and everybody unless it is private.
bool MaySee(const SharedTemplate& stored);

// For the log: the first ten, between commas.
String GuidSetToText(std::span<const Guid> guids);

}  // namespace orvane
