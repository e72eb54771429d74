#pragma once

#include "base/caller.h"
#include "map/map.h"
#include "networks/controller.h"

// The one place that decides which rows and fields of a layer somebody has. Whatever reads or writes rows for a caller
// starts here, and hands what it gives to the folders below the map.
namespace kelvo {

// What somebody wants to do with rows.
enum class Access { Query, Update, Delete };

// Conditions over a layer's table; an empty one holds for every row.
struct RowAccess {
  // The layer's own, with the caller for CURRENT_USER. It is the publisher's, and may name hidden fields.
  String definition;
  // The rows that the caller has made, where those of others are closed to him.
  String ownership;

  Condition Where() const;
};

// Throws for a definition that cannot be read.
RowAccess GetRowAccess(IMapLayer* layer, const Caller& caller, Access wanted);
// Two of these differ where the layer shows the caller other rows than at another time, edits apart. Never empty.
String ShownRows(IMapLayer* layer, const Caller& caller);
// The ownership alone, for a table that need not be a layer: one of errors, or of a network.
String OwnershipCondition(const OwnershipAccess& rule, const TableInfo& table, const Caller& caller, Access wanted);

// Whether rows of a controller's own table tell of its features: associations, subnetworks, errors and dirty areas.
bool TellsOfFeatures(ClassRole role);
// For such rows: read are those whose features the caller may all see, and dirty areas, which name none, where he may
// see the features of all classes. He changes and deletes those with a feature that he may change. `table` is opened in
// the state that counts; the condition lists features, so it holds as long as none comes or goes. Empty for all rows,
// and for any other table.
String GetMentionAccess(const OwnershipAccess& rule, ITable* table, const Caller& caller, Access wanted);

// Whether the condition holds CURRENT_USER.
bool NamesUser(std::string_view condition);
// Whether callers see different rows of the layer.
bool DependsOnCaller(IMapLayer* layer);
// Whether a condition that was kept from earlier chooses rows by their maker `user`.
bool ChoosesRowsOf(std::string_view user, const TableInfo& table, std::string_view condition);

// Attachments are reached through their parents only, whose rights they share.
bool IsAttachmentTable(ITable* table);
// Whether a network hands out only the changes and copies of the class.
bool IsKeptByNetwork(const Membership& member);

// What clients may name and see, with the map's aliases. Beside the fields that the map shows these are the shape, the
// ids and the field of the types, whatever it hides. `table` is the layer's, perhaps in another version.
Fields GetPublishedFields(IMapLayer* layer, const TableInfo& table);

// Annotation, dimensions and catalogues have neither types nor templates.
bool HasTypes(const LayerInfo& layer, const TableInfo& table);
// The position of the field whose values tell a layer's types apart: the subtype field where the renderer names it,
// else the first that the renderer names. -1 without types.
int FindTypeField(const LayerDefinition& layer, const TableInfo& table);

}  // namespace kelvo
