#pragma once

#include <optional>

#include "geodatabase/delta.h"
#include "geodatabase/edits.h"
#include "geodatabase/replicas/scope.h"

// The rows of an upload, as they are read from a delta.
namespace kelvo::replicas {

// One row of an upload.
struct SentRow {
  struct Value {
    int field;  // of the class
    Variant value;
  };

  String globalId;  // in braces and capitals
  // What the client has in place of it, when the upload has to find another: some programs leave a copied row the id of
  // the first, or append "_1" to that, which copies that were made by older versions keep.
  String former;
  // Of the fields that the client has set. A shape is in the class's reference.
  std::vector<Value> values;
  std::vector<String> written;    // those that an update has tried to write
  bool isMended = false;          // the client has one of them in another form
  std::optional<EditError> flaw;  // why it cannot be taken
};

// Reads one table of an upload. Whatever its columns claim to be, values are judged by the fields of the class, and
// only those come through that travel and that a client may write.
class SentRows {
 public:
  SentRows(const DeltaReader& delta, const Share& share, Change kind, ISpatialReference* otherwise);

  // False at the end.
  bool Next(SentRow* row);

 private:
  void ReadChoice(SentRow* row);
  // None for what does not fit its field.
  std::optional<Variant> ReadValue(int column) const;
  // Whether the head of a shape contradicts its table.
  bool LiesElsewhere(int column) const;

  const Share& m_share;
  const Change m_kind;
  const ComPtr<ITable> m_table;
  ComPtr<ISpatialReference> m_reference;
  int32_t m_srsId = 0;
  SqliteStatement m_rows;
  std::vector<int> m_fields;  // for each column behind the global id and the changed fields
  // The last list of changed fields: most rows repeat it.
  std::optional<String> m_list;
  std::vector<bool> m_isSet;
};

// Refuses edits of a table, or of a field, that the replica has and the data has not, or not under that name.
void CheckNothingIsLost(const DeltaReader& delta, const ReplicaDescription& description, const Catalogue& catalogue);

// The error of an edit of that kind, in these words if there are any.
EditError RefusalOf(Change kind, std::string_view text);
// Whether a client's value counts for that field of the class.
bool TakesValues(const Share& share, int field);

}  // namespace kelvo::replicas
