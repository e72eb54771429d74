/*
 * Makes the relationship classes and attachments that a plan asks for. MakeRelationship brings
 * both tables into the catalogue, reads the entry over what the file already has, and then either
 * finds nothing to do, refuses a change, or checks the keys and creates the class. MakeAttachments
 * goes straight to the creation, which both share in Relate.
 */
#include <tuple>

#include "plan/members.h"
#include "plan/present_rows.h"

namespace kelvo::plan {
namespace {

constexpr CodeText kCardinalities[] = {
    Word(Cardinality::OneToOne, "OneToOne"),
    Word(Cardinality::OneToMany, "OneToMany"),
    Word(Cardinality::ManyToMany, "ManyToMany"),
};

// Over what `wanted` holds. With a table of its own the foreign keys are the store's to check.
void ReadRelationship(EntryReader& entry, const TableInfo& origin, const TableInfo& destination,
                      RelationshipInfo* wanted) {
  wanted->origin = origin.id;
  wanted->destination = destination.id;
  ReadWord(entry, "cardinality", kCardinalities, &wanted->cardinality);
  entry.Read("composite", &wanted->composite);
  entry.Read("forwardLabel", &wanted->forwardLabel);
  entry.Read("backwardLabel", &wanted->backwardLabel);
  // The key is kept in the table's own spelling, whatever case the plan uses. Without the member,
  // the key and byGlobalId stay as the caller set them.
  if (String key; entry.Read("originKey", &key)) {
    const int field = FieldNamed(origin, key, entry.PathTo("originKey"));
    wanted->originKey = origin.fields[field].name;
    wanted->byGlobalId = field == origin.globalId;
  }
  const bool hasOtherKey = entry.Read("destinationForeignKey", &wanted->destinationForeignKey);
  // Here the foreign keys belong to the table in between, so they are not looked up in the
  // destination and keep the plan's spelling.
  if (wanted->cardinality == Cardinality::ManyToMany) {
    entry.Read("foreignKey", &wanted->originForeignKey);
    return;
  }
  if (hasOtherKey) entry.Reject("destinationForeignKey", "is for ManyToMany only");
  const int field = FieldNamed(destination, ReadName(entry, "foreignKey"), entry.PathTo("foreignKey"));
  wanted->originForeignKey = destination.fields[field].name;
}

// Keys from a ManyToMany plan may differ from the file's in case alone, so "OWNER_ID" and
// "owner_id" must compare equal. The origin key needs no such care, since it has been replaced by
// the column's own name.
auto Facts(const RelationshipInfo& info) {
  return std::tuple(info.origin, info.destination, info.originKey, ToLower(info.originForeignKey),
                    ToLower(info.destinationForeignKey), info.cardinality, info.composite, info.forwardLabel,
                    info.backwardLabel);
}

// A row of the destination must lead to one row of the origin, so the origin key may not repeat.
// In OneToOne the foreign key may not repeat either, or one origin row would have several
// partners.
void CheckKeys(EntryReader& entry, ITable* origin, ITable* destination, const RelationshipInfo& wanted) {
  if (!wanted.originKey.empty()) {
    CheckIsKey(origin, origin->Info()->fields.Find(wanted.originKey), entry.PathTo("originKey"));
  }
  if (wanted.cardinality == Cardinality::OneToOne) {
    CheckIsKey(destination, destination->Info()->fields.Find(wanted.originForeignKey), entry.PathTo("foreignKey"));
  }
}

void Relate(Preparation& work, std::string_view name, const RelationshipInfo& wanted, std::string_view place) {
  Check(place, [&] { work.workspace->CreateRelationshipClass(name, wanted); });
}

void MakeRelationship(Preparation& work, EntryReader& entry) {
  const String name = ReadName(entry);
  const ComPtr<ITable> origin = work.RegisteredTable(entry, "origin");
  const ComPtr<ITable> destination = work.RegisteredTable(entry, "destination");
  const ComPtr<IDataset> named = work.Find(name, entry.Path());
  const auto present = query<IRelationshipClass>(named);
  RelationshipInfo wanted = present ? present->Relationship() : RelationshipInfo{.byGlobalId = true};
  // Both tables are registered by now. This order matters, because entering a table can give it
  // another id, and the ids are copied into `wanted` here.
  ReadRelationship(entry, *origin->Info(), *destination->Info(), &wanted);
  if (present) {
    // What the entry leaves out was taken from the present relationship, so a plan that is applied
    // again ends here without a line.
    if (Facts(present->Relationship()) == Facts(wanted)) return;
    FailAt(entry.Path(), Format("The file has another relationship named '%s', which cannot be changed.", name));
  }
  CheckKeys(entry, origin, destination, wanted);
  // A dataset that has the name already is to serve as the table in between, so it must be a table
  // and be in the catalogue.
  if (named && wanted.cardinality == Cardinality::ManyToMany) work.RegisteredTable(entry, "name");
  Relate(work, name, wanted, entry.Path());
  work.Note(Format("%s: new relationship of %s and %s", name, origin->Name(), destination->Name()));
}

}  // namespace

void MakeRelationships(Preparation& work, EntryReader& document) {
  document.ReadEach("relationships", [&](EntryReader& entry) { MakeRelationship(work, entry); });
}

void MakeAttachments(Preparation& work, ITable* table, std::string_view place) {
  if (table->Info()->attachments >= 0) return;
  // For "old.roads" the name becomes "old_roads_has_attachments".
  const String name = Replace(table->Name(), ".", "_") + "_has_attachments";
  Relate(work, name, {.origin = table->Id(), .attachment = true}, place);
  work.Note(Format("%s: attachments", table->Name()));
}

}  // namespace kelvo::plan
