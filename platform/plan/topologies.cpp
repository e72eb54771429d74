/*
 * Reads the plan's topologies and defines each in the workspace. Rules refer to tables by id, so
 * the tables must be registered by the time MakeTopologies runs.
 */
#include "networks/topology.h"
#include "plan/members.h"

namespace kelvo::plan {
namespace {

TopologyRule ReadTopologyRule(Preparation& work, EntryReader& entry) {
  TopologyRule rule;
  if (!ReadWord(entry, "rule", TopologyRuleNames(), &rule.kind)) entry.Reject("rule", "is needed");
  rule.classId = work.RegisteredTable(entry, "table")->Id();
  entry.Read("subtype", &rule.subtype);
  // The second subtype is read only along with a second table; without one, both keep their
  // initial values.
  if (!entry.Value("other").IsNothing()) {
    rule.otherClassId = work.RegisteredTable(entry, "other")->Id();
    entry.Read("otherSubtype", &rule.otherSubtype);
  }
  return rule;
}

void MakeTopology(Preparation& work, EntryReader& entry) {
  TopologyDefinition wanted{.name = ReadName(entry)};
  wanted.featureDataset = wanted.name + "_dataset";
  if (bool enabled = true; entry.Read("enabled", &enabled)) wanted.enabled = enabled;
  entry.ReadEach("rules", [&](EntryReader& rule) {
    wanted.rules.push_back(ReadTopologyRule(work, rule));
    // Checked one by one under the rule's own path, so that a complaint points at the rule and not
    // at the whole topology.
    Check(rule.Path(), [&] { CheckTopologyRule(work.workspace, wanted.rules.back()); });
  });
  // Asked before DefineTopology, after which the name would be found in either case.
  const bool isNew = !work.Find(wanted.name, entry.Path());
  const bool hasChanged = Check(entry.Path(), [&] { return DefineTopology(work.workspace, wanted); });
  if (hasChanged) work.Note(Format("%s: %s topology", wanted.name, isNew ? "new" : "changed"));
}

}  // namespace

void MakeTopologies(Preparation& work, EntryReader& document) {
  document.ReadEach("topologies", [&](EntryReader& entry) { MakeTopology(work, entry); });
}

}  // namespace kelvo::plan
