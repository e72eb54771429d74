/*
 * Answers which rows of a class had an image that meets a filter, and what the images of given
 * rows were. Each call builds one object that presents the history table as a source with the
 * class's columns, where the number of an image stands in for the object id, and hands it to the
 * class's own search. The numbers that come back are looked up in the history table again to learn
 * whose images they are. A condition made in the constructor keeps the search to the images that
 * the table's version sees.
 */
#include "geodatabase/row_histories.h"

#include "base/text.h"
#include "geodatabase/each_row.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/image_index.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {
namespace history {
namespace {

// 12,000 rows thus take three searches: two of 5,000 and one of 2,000.
constexpr size_t kRowsOfSearch = 5'000;  // their ids stand in its text

// Images as rows of the class, with their own numbers as object ids, since a row has many.
class VersionImages {
 public:
  explicit VersionImages(ITable& table) : m_table(table), m_state(table.GetStore().History().State()) {
    const TableInfoPtr info = table.Info();
    if (info->registration != Registration::BranchVersioned && info->registration != Registration::ArchivingOnly) {
      Fail(E_HISTORY_MISSING, Format("%s has no history.", info->name));
    }
    m_history = m_state.HistoryOf(info->id);
    m_version = std::to_string(VersionOfRows(*info, table.Owner().State()));
    // Most images are DEFAULT's: an index of versions would lead to all of them.
    m_condition = "+r.h_version = 0";
    if (m_version != "0") {
      // A version sees its own images, and those of DEFAULT that had begun by the moment
      // AncestorAt gives: if that is 500, an image of DEFAULT from 400 counts and one from 600
      // does not. The unary plus keeps SQLite from using an index for the term.
      m_condition = Fill("(+r.h_version = $v OR (+r.h_version = 0 AND +r.h_from <= $a))",
                         {{"v", m_version}, {"a", AncestorAt(m_version, std::to_string(kPresent))}});
    }
  }

  // Of the rows that have an image which meets the filter.
  IdSet RowsMeeting(QueryFilter filter) const {
    const TableInfoPtr info = m_table.Info();
    filter.subFields = QuoteName(info->fields[info->objectId].name);
    TableSource source = ImagesThat(m_condition);
    if (const String& tree = m_table.Entry()->spatialIndex; !tree.empty()) {
      source.index = BoxesOfImages(tree);
      // ImagesThat has set this to the whole source. Where boxes are given, it shrinks to the
      // images that none of them cover.
      source.images = ImagesThat(IsInNoIndex()).name;
    }
    IdSet rows;
    SqliteStatement row(Connection(), m_history->Sql("SELECT fid FROM $H WHERE h_id = ?"));
    const ComPtr<ICursor> images = Search(std::move(source), std::move(filter), true);
    ForEachRow(*images, [&](const Cell*, int64_t image) {
      row.Bind(image);
      if (row.Next()) rows.Add(row.Integer(0));
    });
    return rows;
  }

  std::vector<PastState> StatesOf(const IdSet& rows) const {
    std::vector<PastState> states;
    for (std::span<const int64_t> rest = rows.Items(); !rest.empty();) {
      const size_t count = std::min(rest.size(), kRowsOfSearch);
      AddStatesOf(rest.first(count), &states);
      rest = rest.subspan(count);
    }
    // Within a portion the images come by their own numbers, so those of one row lie scattered
    // among others until they are sorted here.
    std::stable_sort(states.begin(), states.end(), [](const PastState& a, const PastState& b) {
      return std::pair(a.objectId, a.from) < std::pair(b.objectId, b.from);
    });
    return states;
  }

 private:
  void AddStatesOf(std::span<const int64_t> rows, std::vector<PastState>* states) const {
    String list;
    for (const int64_t id : rows) list.append(list.empty() ? "" : ",").append(std::to_string(id));
    SqliteStatement facts(Connection(), m_history->Sql("SELECT fid, h_from, h_deleted FROM $H WHERE h_id = ?"));
    // These rows are kept in the result, so the cursor may not recycle them. RowsMeeting lets it,
    // since it takes only a number from each.
    const ComPtr<ICursor> images = Search(ImagesThat(m_condition + " AND r.fid IN (" + list + ")"), {}, false);
    while (ComPtr<IRow> row = images->NextRow()) {
      facts.Bind(row->Id());
      if (!facts.Next()) continue;
      states->push_back({facts.Integer(0), facts.Integer(1), facts.Integer(2) != 0, std::move(row)});
    }
  }

  SqliteConnection& Connection() const { return m_table.GetStore().Connection(); }

  TableSource ImagesThat(std::string_view condition) const {
    const String columns = m_history->ImageColumns("r.h_id");
    TableSource source;
    source.name = m_history->Sql("(SELECT $columns FROM $H r WHERE $condition)",
                                 {{"columns", columns}, {"condition", condition}});
    source.changed = m_history->Sql("SELECT $key FROM ") + source.name;
    source.images = source.name;
    source.oneRow = m_history->Sql("(SELECT $columns FROM $H r WHERE r.h_id = ?)", {{"columns", columns}});
    return source;
  }

  // The class's own index has DEFAULT's live images, by object id. Where a row was deleted, its image before tells.
  String BoxesOfImages(std::string_view tree) const {
    // CROSS JOIN makes SQLite walk the tree first and look up the images of each box, not the
    // other way round. The first parenthesis stays open until the return.
    constexpr std::string_view kLive = R"((SELECT l.h_id AS id, b.minx, b.maxx, b.miny, b.maxy
        FROM $tree b CROSS JOIN $H l ON l.fid = b.id AND l.h_version = 0 AND l.h_to = $LIVE)";
    String boxes = m_history->Sql(kLive, {{"tree", QuoteName(tree)}});
    const auto add = [&](const String& index) {
      boxes += " UNION ALL SELECT id, minx, maxx, miny, maxy FROM " + index;
    };
    if (m_history->hasPastIndex) add(PastIndexOf(m_history->images));
    if (m_history->hasImageIndex && m_version != "0") add(ImageIndexOf(m_history->images));
    return boxes + ")";
  }

  String IsInNoIndex() const {
    // The past index covers DEFAULT's ended images only up to a moment, so later ones are named
    // here; a branch without an image index adds all of its own. The OR stands bare: whoever joins
    // this to another condition must put it in parentheses.
    const String past =
        Fill("r.h_version = 0 AND r.h_to >= $until AND r.h_to < $LIVE", {{"until", PastIndexedUntil(*m_history)}});
    return m_history->hasImageIndex || m_version == "0" ? past : past + " OR r.h_version = " + m_version;
  }

  ComPtr<ICursor> Search(TableSource source, QueryFilter filter, bool recycling) const {
    const TableInfoPtr info = m_table.Info();
    filter.orderBy = QuoteName(info->fields[info->objectId].name);
    return m_table.SearchIn(std::move(source), filter, recycling);
  }

  ITable& m_table;
  HistoryState& m_state;
  ClassHistoryPtr m_history;
  String m_version;
  String m_condition;
};

}  // namespace
}  // namespace history

IdSet GetRowsThatMet(ITable* table, const QueryFilter& filter) {
  return history::VersionImages(*table).RowsMeeting(filter);
}

std::vector<PastState> ReadRowHistories(ITable* table, const IdSet& rows) {
  return history::VersionImages(*table).StatesOf(rows);
}

}  // namespace kelvo
