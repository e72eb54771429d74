/*
 * Stores three shared feature templates, two for places and one for trees, under fixed global ids.
 * Each definition is parsed from JSON and encoded into its row before the row is inserted, and the
 * first one that cannot be encoded ends the call.
 */
#include "geodatabase/templates.h"
#include "town.h"

namespace kelvo::town {

void AddTemplates(IWorkspace* workspace, const Classes& classes) {
  const struct {
    Guid globalId;
    ITable* table;
    const char *name, *tags, *definition;
  } templates[] = {
      {"7E3A1C10-0000-4000-8000-000000000001"_guid, classes.places, "Café", "food",
       R"({"attributes": {"category": "food"}})"},
      {"7E3A1C10-0000-4000-8000-000000000002"_guid, classes.places, "Sight", "tourism",
       R"({"attributes": {"category": "sight"}})"},
      {"7E3A1C10-0000-4000-8000-000000000003"_guid, classes.trees, "Young lime", "planting",
       R"({"attributes": {"species": "lime", "height": 2.5}})"},
  };
  TemplateStore store;
  store.Open(workspace);
  // Both callbacks answer true whatever they are given, so neither turns down a definition. The
  // context is the same for the three templates and is therefore built once.
  const DefinitionContext context{
      .workspace = workspace, .screen = [](auto&&...) { return true; }, .isPublished = [](auto&&...) { return true; }};
  for (const auto& [globalId, table, name, tags, definition] : templates) {
    SharedTemplate row{.globalId = globalId,
                       .type = TemplateType::Feature,
                       .status = TemplateStatus::Protected,
                       .dataset = table->CatalogId(),
                       .visible = true,
                       .name = name,
                       .tags = tags};
    String refused;
    ThrowIfFailed(EncodeDefinition(context, ParseJSON(definition), &row, &refused));
    store.Insert(&row);
  }
}

}  // namespace kelvo::town
