/*
 * Lets a chosen list of images be read as if they were rows of their class. An ImageSet enters
 * itself at a numbered place in HistoryState, and the SQL from Source names that place, through
 * which kelvo_image and kelvo_images reach the set. OpenImages and KeepMatching both search the
 * class through such a source; the first wraps the rows in a cursor that compares them with the
 * pairs one by one, the second keeps the pairs whose rows come back.
 */
#include "geodatabase/history/image_rows.h"

#include <algorithm>

#include "geodatabase/each_row.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"

namespace kelvo {

// Holds the store by a shared pointer, so that the list of places still exists when the destructor
// clears its own.
ImageSet::ImageSet(Store& store, ImagePairs pairs, int64_t ImagePair::* side)
    : m_store(store.shared_from_this()), m_pairs(std::move(pairs)), m_side(side) {
  HistoryState& state = store.History().State();
  state.NeedFunctions();
  // Places are used again, so that the statements that name them are too.
  m_place = std::find(state.imageSets.begin(), state.imageSets.end(), nullptr) - state.imageSets.begin();
  // Without a free place the search ends at the size of the list, and the list grows by one: with
  // places 0 and 2 taken, the set gets 1; with 0 to 2 taken, it gets 3.
  if (m_place == state.imageSets.size()) state.imageSets.emplace_back();
  state.imageSets[m_place] = this;
}

// The place is emptied and not erased, since erasing would shift the numbers of the sets behind
// it.
ImageSet::~ImageSet() { m_store->History().State().imageSets[m_place] = nullptr; }

// A binary search, so the pairs must ascend by object id. The `before` side of an insert gives 0
// as well.
int64_t ImageSet::ImageOf(int64_t objectId) const {
  const auto found = std::partition_point(m_pairs.begin(), m_pairs.end(),
                                          [&](const ImagePair& pair) { return pair.objectId < objectId; });
  return found != m_pairs.end() && found->objectId == objectId ? (*found).*m_side : 0;
}

String ImageSet::ImagesAsJson() const {
  String numbers;
  for (const ImagePair& pair : m_pairs) numbers.append(numbers.empty() ? "" : ",").append(std::to_string(pair.*m_side));
  return "[" + numbers + "]";
}

// By their numbers: by object id SQLite would walk through all the images that a row has.
TableSource ImageSet::Source(int32_t dataset) const {
  const history::ClassHistoryPtr history = m_store->History().State().HistoryOf(dataset);
  const auto rows = [&](std::string_view sql) {
    // The plus sign keeps SQLite from using an index on fid for conditions on the object id.
    return history->Sql(sql, {{"columns", history->ImageColumns("+r.fid")}, {"place", std::to_string(m_place)}});
  };
  TableSource source;
  // CROSS JOIN fixes the order of the loops: SQLite goes through the numbers of the set and looks
  // up each image by h_id.
  source.name = rows("(SELECT $columns FROM json_each(kelvo_images($place)) n CROSS JOIN $H r ON r.h_id = n.value)");
  source.oneRow = rows("(SELECT $columns FROM $H r WHERE r.h_id = kelvo_image($place, ?))");
  source.changed = history->Sql("SELECT $key FROM ") + source.name;
  source.images = source.name;
  return source;
}

namespace history {
namespace {

// The search passes over a row that has vanished. Here that would hide a change for ever, so each row is checked.
class ImageCursor : public Object<ICursor> {
 public:
  ImageCursor(std::unique_ptr<ImageSet> images, ComPtr<ICursor> rows)
      : m_images(std::move(images)), m_rows(std::move(rows)) {}

  const Fields& GetFields() noexcept override { return m_rows->GetFields(); }
  const std::shared_ptr<const Projector>& GetProjector() noexcept override { return m_rows->GetProjector(); }
  void Update(IRow*) override { Fail(E_NOTIMPL); }
  void Delete() override { Fail(E_NOTIMPL); }

  // The id is read into a local even if the caller wants none, because the check needs it. At the
  // end the caller's variable stays untouched.
  const Cell* Next(int64_t* id) override {
    int64_t found = -1;
    const Cell* cells = m_rows->Next(&found);
    Check(cells, found);
    if (id && cells) *id = found;
    return cells;
  }

  ComPtr<IRow> NextRow() override {
    ComPtr<IRow> row = m_rows->NextRow();
    Check(row, row ? row->Id() : -1);
    return row;
  }

 private:
  // Each row must be the next pair, and the end must come after the last. With pairs 4, 7 and 9, a
  // 9 straight after 4 fails, and so does an end after 7. This relies on rows that ascend by
  // object id.
  void Check(bool isThere, int64_t id) {
    const ImagePairs& pairs = m_images->Pairs();
    if (isThere ? m_next == pairs.size() || id != pairs[m_next].objectId : m_next != pairs.size()) {
      Fail(E_ABORT, "The changes were undone while they were being read.");
    }
    m_next += isThere;
  }

  // Members are destroyed from the last to the first, so the rows go before the set whose place
  // their statement names.
  std::unique_ptr<ImageSet> m_images;
  ComPtr<ICursor> m_rows;
  size_t m_next = 0;
};

// The filter's search among the images, ascending by object id.
ComPtr<ICursor> Search(ITable& table, const ImageSet& images, QueryFilter filter, bool recycling) {
  // Replaces the filter's ids by those that are also in the set, and its order by the object id,
  // which ImageCursor depends on. Distinct is turned off, since it could merge equal rows of
  // different objects and the cursor would miss one.
  IdSet ids;
  for (const ImagePair& pair : images.Pairs()) {
    if (!filter.ids || filter.ids->Contains(pair.objectId)) ids.Add(pair.objectId);
  }
  const TableInfoPtr info = table.Info();
  filter.ids = std::move(ids);
  filter.orderBy = QuoteName(info->fields[info->objectId].name);
  filter.distinct = false;
  return table.SearchIn(images.Source(info->id), filter, recycling);
}

}  // namespace

ComPtr<ICursor> OpenImages(ITable& table, ImagePairs pairs, int64_t ImagePair::* side, const QueryFilter* form) {
  QueryFilter filter;
  // A condition taken over from `form` would leave out rows, and the cursor would take them for
  // undone changes.
  if (form) {
    filter.subFields = form->subFields;
    filter.outputReference = form->outputReference;
  }
  // On the heap, because the state holds the set's address: passing on the unique_ptr leaves the
  // set where it is.
  auto images = std::make_unique<ImageSet>(table.GetStore(), std::move(pairs), side);
  ComPtr<ICursor> rows = Search(table, *images, std::move(filter), false);
  return Make<ImageCursor>(std::move(images), std::move(rows));
}

void KeepMatching(ITable& table, const QueryFilter& filter, ImagePairs* pairs) {
  // Works on a copy of the pairs, as the originals are thinned out below. The side `after` lets a
  // deleted row be judged by its last values.
  const ImageSet images(table.GetStore(), *pairs, &ImagePair::after);
  const TableInfoPtr info = table.Info();
  QueryFilter idsOnly = filter;
  idsOnly.subFields = QuoteName(info->fields[info->objectId].name);
  // Read without ImageCursor, since here a missing row only means that it does not match.
  const ComPtr<ICursor> rows = Search(table, images, std::move(idsOnly), true);
  IdSet matching;
  ForEachRow(*rows, [&](const Cell*, int64_t id) { matching.Add(id); });
  std::erase_if(*pairs, [&](const ImagePair& pair) { return !matching.Contains(pair.objectId); });
}

}  // namespace history
}  // namespace kelvo
