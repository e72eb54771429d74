#pragma once

#include <gmock/gmock.h>

#include "layer/initialization.h"
#include "support/geodatabase.h"

namespace orvane::test {

using namespace kelvo::test;

// Layers on a geodatabase of the test's own, without a service.
class LayerTest : public ::testing::Test {
 protected:
  // `members` are those of a map document, but for its name and database.
  void LoadMap(std::string_view members);
  // The layer or table with that id, as far as its start has come.
  HRESULT Start(int32_t id, ComPtr<GraphicFeatureLayer>* layer);
  ComPtr<GraphicFeatureLayer> Started(int32_t id);
  // A map of one entry: id 0, named after its source, with these further members.
  ComPtr<GraphicFeatureLayer> LayerOn(std::string_view source, std::string_view members = {});
  ComPtr<GraphicFeatureLayer> TableOn(std::string_view source, std::string_view members = {});
  void LoadMapOf(std::string_view list, std::string_view source, std::string_view members);

  TestGeodatabase db;
  // The one that maps show.
  String database = db.Path();
  ComPtr<IMapServer> map;
  LayerSettings settings;
  LayerInit init;
  OwnershipAccess ownership;
};

// Between commas.
String NamesOf(const Fields& fields);

}  // namespace orvane::test
