/*
 * Makes or changes the networks of a plan. MakeNetwork starts from the type and generation that
 * the file has, lays the plan's entry over them, and gives the whole definition to DefineNetwork;
 * a note is made only when that reports a change. Sources and rules refer to tables by name, so
 * the tables have to be made before.
 */
#include "networks/network.h"
#include "plan/members.h"

namespace kelvo::plan {
namespace {

constexpr CodeText kKinds[] = {
    Word(DatasetType::UtilityNetwork, "utility"),
    Word(DatasetType::TraceNetwork, "trace"),
    Word(DatasetType::NetworkDataset, "dataset"),
};

NetworkDefinition::Source ReadSource(Preparation& work, EntryReader& entry) {
  NetworkDefinition::Source source{.table = work.RegisteredTable(entry, "table")};
  entry.Read("terminals", &source.terminals);
  entry.Read("units", &source.hasUnits);
  entry.Read("usageType", &source.usageType);
  entry.Read("sourceType", &source.sourceType);
  return source;
}

NetworkDefinition::Rule ReadConnectivityRule(Preparation& work, EntryReader& entry) {
  NetworkDefinition::Rule rule;
  rule.type = Check(entry.PathTo("type"), [&] { return ParseAssociationType(entry.Value("type").AsText()); });
  rule.from = work.RegisteredTable(entry, "from")->Id();
  rule.to = work.RegisteredTable(entry, "to")->Id();
  return rule;
}

// That of the first source with shapes, else the plan's.
ComPtr<ISpatialReference> ReferenceOf(Preparation& work, const NetworkDefinition& network, std::string_view place) {
  for (const NetworkDefinition::Source& source : network.sources) {
    if (ComPtr<ISpatialReference> reference = source.table->GetSpatialReference()) return reference;
  }
  return work.Reference(place);
}

void MakeNetwork(Preparation& work, EntryReader& entry) {
  NetworkDefinition wanted{.name = ReadName(entry)};
  wanted.featureDataset = wanted.name + "_dataset";
  const ComPtr<IDataset> present = work.Find(wanted.name, entry.Path());
  // Type and generation of a present network are set before the entry is read, so that an entry
  // without these members keeps them.
  if (const auto network = query<INetwork>(present)) {
    wanted.type = network->Type();
    wanted.generation = network->SchemaGeneration();
  }
  ReadWord(entry, "kind", kKinds, &wanted.type);
  entry.ReadWithin("generation", 1, INT32_MAX, &wanted.generation);
  entry.ReadEach("sources", [&](EntryReader& source) { wanted.sources.push_back(ReadSource(work, source)); });
  // Only a new network needs sources; for a present one the list may be empty.
  if (!present && wanted.sources.empty()) entry.Reject("sources", "is needed");
  entry.ReadEach("rules", [&](EntryReader& rule) { wanted.rules.push_back(ReadConnectivityRule(work, rule)); });
  // The member is optional, and only a written one is looked up as a table.
  if (!entry.Value("serviceTerritory").IsNothing())
    wanted.serviceTerritory = work.RegisteredTable(entry, "serviceTerritory");
  // Comes after the sources, whose tables decide the reference.
  wanted.reference = ReferenceOf(work, wanted, entry.Path());
  const bool hasChanged = Check(entry.Path(), [&] { return DefineNetwork(work.workspace, wanted); });
  if (hasChanged) work.Note(Format("%s: %s network", wanted.name, present ? "changed" : "new"));
}

}  // namespace

void MakeNetworks(Preparation& work, EntryReader& document) {
  document.ReadEach("networks", [&](EntryReader& entry) { MakeNetwork(work, entry); });
}

}  // namespace kelvo::plan
