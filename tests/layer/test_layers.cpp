#include "test_layers.h"

#include <fstream>

#include "faces/layer_object.h"

namespace orvane::test {

void LayerTest::LoadMap(std::string_view members) {
  const path document = db.Folder() / "test.map.json";
  std::ofstream(document) << R"({"kelvoMap": 1, "name": "Test", "database": ")" << database << "\", " << members << "}";
  map = Make<IMapServer>();
  map->Load(document.string());
}

HRESULT LayerTest::Start(int32_t id, ComPtr<GraphicFeatureLayer>* layer) {
  const ComPtr<IMapLayer> ofMap = map->GetLayer(id);
  const bool isTable = ofMap->Info().isTable;
  *layer = Make<LayerObject>(isTable ? OrvaneLayerType::Table : OrvaneLayerType::FeatureLayer);
  (*layer)->settings = settings;
  map->PutOwnership(ownership);
  init.mapServer = map;
  init.mapLayer = ofMap;
  return Guarded([&] { isTable ? InitByTable(**layer, init) : InitByLayer(**layer, init); });
}

ComPtr<GraphicFeatureLayer> LayerTest::Started(int32_t id) {
  ComPtr<GraphicFeatureLayer> layer;
  Must(Start(id, &layer));
  return layer;
}

void LayerTest::LoadMapOf(std::string_view list, std::string_view source, std::string_view members) {
  LoadMap(Format(R"("%s": [{"id": 0, "name": "%s", "source": "%s"%s%s}])", list, source, source,
                 members.empty() ? "" : ", ", members));
}

ComPtr<GraphicFeatureLayer> LayerTest::LayerOn(std::string_view source, std::string_view members) {
  LoadMapOf("layers", source, members);
  return Started(0);
}

ComPtr<GraphicFeatureLayer> LayerTest::TableOn(std::string_view source, std::string_view members) {
  LoadMapOf("tables", source, members);
  return Started(0);
}

String NamesOf(const Fields& fields) {
  std::vector<String> names;
  for (const Field& field : fields) names.push_back(field.name);
  return Join(names, ",");
}

}  // namespace orvane::test
