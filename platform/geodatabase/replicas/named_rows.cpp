/*
 * Translates the class and object ids by which error rows name other rows, from the server's
 * numbering to a copy's, through SQL that finds classes by name. NameThoseOf applies it to a new
 * copy at once. For a download, Note must first see the cells, because Script lists only the rows
 * noted until then. Script's text fills the temporary table kelvo_named, which the expressions of
 * ValueOf read, so it has to run before them. RenewIds needs no such table and goes by the global
 * id that an error row holds.
 */
#include "geodatabase/replicas/named_rows.h"

#include <algorithm>

#include "geodatabase/feature_mentions.h"
#include "geodatabase/store/observers.h"

namespace kelvo::replicas {
namespace {

// Null for a column that names nothing.
const RowMention* MentionIn(const Field& field) {
  const auto found = std::ranges::find_if(kErrorMentions, [&](const RowMention& mention) {
    return EqualNoCase(mention.classId, field.name) || EqualNoCase(mention.objectId, field.name);
  });
  return found == std::end(kErrorMentions) ? nullptr : found;
}

}  // namespace

// MentionIn's pointer serves as the truth value, so a table of findings whose shared fields name
// nothing does not count.
bool NamedRows::HoldsErrors(const Share& share) const {
  return HoldsFindings(*m_scope.Version().GetStore().GetCatalogue(), *share.entry) &&
         std::ranges::any_of(share.fields, MentionIn);
}

// A plain field comes back as the column itself. For a mention, each class in scope adds a branch
// from the server's class id: class 7 called roads gives WHEN 7 THEN the id that the copy has for
// roads. For the object id, `find` supplies the branch.
String NamedRows::InCopy(const Share& share, const Field& field, std::string_view row,
                         const std::function<String(const Share& named, const String& id)>& find) const {
  const RowMention* mention = MentionIn(field);
  if (!mention || !HoldsErrors(share)) return String(row) + QuoteName(field.name);
  String sql = Format("CASE %s%s", row, QuoteName(mention->classId));
  for (const Share& named : m_scope.Shares()) {
    if (named.kind != Share::Kind::Class) continue;
    const String value = EqualNoCase(field.name, mention->classId)
                             ? Format("SELECT id FROM main.kelvo_dataset WHERE name = %s", QuoteText(named.name))
                             : find(named, String(row) + QuoteName(mention->objectId));
    sql += Format(" WHEN %d THEN (%s)", named.entry->id, value);
  }
  // There is no ELSE, so a class outside the scope yields NULL.
  return sql + " END";
}

void NamedRows::NameThoseOf(IWorkspace& copy) const {
  for (const Share& share : m_scope.Shares()) {
    if (share.kind != Share::Kind::Class || !HoldsErrors(share)) continue;
    std::vector<String> assignments;
    for (const Field& field : share.fields) {
      if (!MentionIn(field)) continue;
      const String value = InCopy(share, field, "e.", [](const Share& named, const String& id) {
        // Object ids are equal in a new copy, so this lookup only tests presence: the id stays, or
        // becomes NULL where the copy lacks the row.
        const String key = QuoteName(named.Info().fields[named.Info().objectId].name);
        return Format("SELECT r.%1 FROM %2 r WHERE r.%1 = %3", key, QuoteName(named.name), id);
      });
      assignments.push_back(QuoteName(field.name) + " = " + value);
    }
    // All assignments belong in one UPDATE. SQL computes them from the old row, so the CASE for an
    // object id still sees the server's class id while that column is being replaced.
    copy.GetStore().Execute(Format("UPDATE %s AS e SET %s", QuoteName(share.name), Join(assignments, ", ")));
  }
}

// The cells must stand in the order of share.fields, as the positions found there index them. A
// mention with either half missing or null is skipped.
void NamedRows::Note(const Share& share, const Cell* cells) {
  for (const RowMention& mention : kErrorMentions) {
    const int classId = share.fields.Find(mention.classId), objectId = share.fields.Find(mention.objectId);
    if (classId < 0 || objectId < 0 || cells[classId].IsNull() || cells[objectId].IsNull()) continue;
    m_named[cells[classId].i].Add(cells[objectId].i);
  }
}

String NamedRows::Script(Moment moment) const {
  String script =
      "CREATE TEMP TABLE kelvo_named(class_id INTEGER, object_id INTEGER, global_id TEXT, "
      "PRIMARY KEY(class_id, object_id));\n";
  for (const Share& share : m_scope.Shares()) {
    const auto named = m_named.find(share.entry->id);
    if (share.kind != Share::Kind::Class || named == m_named.end()) continue;
    const QueryFilter filter{.subFields = QuoteName(share.GlobalIdName()), .ids = named->second};
    // Rows that this does not yield get no entry, and ValueOf then finds nothing for them.
    m_scope.ForEach(share, moment, filter, [&](const Cell* cells, int64_t id, const Projector*) {
      script += Format("INSERT OR IGNORE INTO kelvo_named VALUES(%d, %d, %s);\n", share.entry->id, id,
                       QuoteText(cells[0].View()));
    });
  }
  return script;
}

String NamedRows::RenewIds() const {
  // This relies on the order of kErrorMentions: the third must be the mention whose row
  // kErrorFeature identifies.
  constexpr RowMention kFeature = kErrorMentions[2];
  String script;
  for (const Share& errors : m_scope.Shares()) {
    if (!HoldsErrors(errors) || errors.fields.Find(kErrorFeature) < 0) continue;
    for (const Share& named : m_scope.Shares()) {
      if (named.kind != Share::Kind::Class || &named == &errors) continue;
      const String row = Format("(SELECT r.rowid FROM main.%s r WHERE r.%s = e.%s)", QuoteName(named.name),
                                QuoteName(named.GlobalIdName()), kErrorFeature);
      // IS NOT also compares nulls, so rows that are already right are left unwritten, and an
      // object id whose row is gone becomes NULL.
      script += Format(
          "UPDATE main.%1 AS e SET %2 = %3 WHERE %4 = (SELECT id FROM main.kelvo_dataset WHERE name = %5) "
          "AND %6 NOT NULL AND %2 IS NOT %3;\n",
          QuoteName(errors.name), kFeature.objectId, row, kFeature.classId, QuoteText(named.name), kErrorFeature);
    }
  }
  return script;
}

// Goes from the server's ids over the global id to the copy's rowid. If class 7, object 12 is
// listed with global id G, and the copy's row with G has rowid 31, the value is 31.
String NamedRows::ValueOf(const Share& share, const Field& field) const {
  return InCopy(share, field, "d.", [](const Share& named, const String& id) {
    return Format(
        "SELECT r.rowid FROM kelvo_named n JOIN main.%s r ON r.%s = n.global_id "
        "WHERE n.class_id = %d AND n.object_id = %s",
        QuoteName(named.name), QuoteName(named.GlobalIdName()), named.entry->id, id);
  });
}

}  // namespace kelvo::replicas
