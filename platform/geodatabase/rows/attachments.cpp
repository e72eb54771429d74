/*
 * Keeps the files attached to a table's rows in a second table, tied to the first by a
 * relationship class. Listing joins the two by the parents' global ids, starting from whichever
 * side promises less work, and leaves the bytes out; Find then cuts the page and reads the bytes
 * of one file at a time if they are wanted. Writing fills a row by column roles and stores it,
 * with large files streamed in after their row. FillRow only prepares a row, which the caller must
 * still store, while Add and Update store it themselves.
 */
#include "geodatabase/attachments.h"

#include <algorithm>
#include <iterator>
#include <unordered_map>

#include "base/files.h"
#include "com/stream.h"
#include "geodatabase/each_row.h"
#include "geodatabase/schema/attachment_columns.h"
#include "geodatabase/store/large_value.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"
#include "geodatabase/workspace.h"
#include "json/document.h"
#include "json/vocabulary.h"
#include "json/writer.h"

namespace kelvo {

using namespace schema;

namespace {

// Ties a column's role to its JSON key and its member in Attachment, so that reading, writing and
// JSON all run over one list.
struct TextMember {
  AttachmentRole role;
  std::string_view key;
  String Attachment::* member;
};

// What describes a file, and its keys in JSON.
constexpr TextMember kDescription[] = {
    {AttachmentRole::Name, "name", &Attachment::name},
    {AttachmentRole::ContentType, "contentType", &Attachment::contentType},
    {AttachmentRole::Keywords, "keywords", &Attachment::keywords},
    {AttachmentRole::ExifInfo, "exifInfo", &Attachment::exifInfo},
};

// Fails for a class without global ids, since parents and files cannot be matched without them.
String GlobalIdName(ITable* table) {
  const TableInfoPtr info = table->Info();
  if (info->globalId < 0) Fail(E_NO_GLOBAL_ID);
  return info->fields[info->globalId].name;
}

QueryFilter ByGlobalIds(ITable* table, std::vector<String> globalIds) {
  QueryFilter filter;
  filter.keyField = GlobalIdName(table);
  filter.subFields = QuoteName(filter.keyField);
  filter.keys = std::move(globalIds);
  return filter;
}

// Nothing when no row is named in either way.
std::optional<IdSet> NamedRows(ITable* table, const IdSet& ids, const std::vector<String>& globalIds) {
  // Nothing means no restriction. That differs from the empty set returned below when global ids
  // were given but no row has them: List must then find no parents, not all of them.
  if (ids.IsEmpty() && globalIds.empty()) return std::nullopt;
  IdSet rows = ids;
  if (!globalIds.empty()) {
    ForEachRow(table, ByGlobalIds(table, globalIds), [&](const Cell*, int64_t id) { rows.Add(id); });
  }
  return rows;
}

// An empty wish list accepts everything. Otherwise one match is enough, whatever the case: "PNG"
// is met by "image/png" and "png" together.
bool HasAny(const std::vector<String>& wanted, const std::vector<String>& present) {
  return wanted.empty() || std::find_first_of(wanted.begin(), wanted.end(), present.begin(), present.end(),
                                              NoCaseEqual()) != wanted.end();
}

// Both size limits are inclusive, and a negative maxSize means no upper limit. A type may be asked
// for in full or by what follows the slash, so "image/jpeg" and "jpeg" both find a JPEG.
bool Matches(const Attachment& file, const AttachmentQuery& query) {
  return file.size >= query.minSize && (query.maxSize < 0 || file.size <= query.maxSize) &&
         HasAny(query.types, {file.contentType, String(SplitOnce(file.contentType, '/').second)}) &&
         HasAny(query.keywords, Split(file.keywords, ","));
}

void Put(IRow* row, AttachmentRole role, const Variant& value) { row->PutValue(RoleOf(row->GetFields(), role), value); }

// The size goes into a 32-bit column, hence the limit of 2147483647 bytes. Size and data are set
// together so that they cannot disagree; the row is not stored here.
void PutData(IRow* row, std::string_view data) {
  if (data.size() > INT32_MAX) Fail(E_INVALIDARG, "The attachment is too large.");
  Put(row, AttachmentRole::Size, static_cast<int32_t>(data.size()));
  Put(row, AttachmentRole::Data, Variant::FromBytes(String(data)));
}

// A smaller file is written with its row.
constexpr uint64_t kLargeFile = 1 << 20;

void StoreFromFile(ITable* files, IRow* row, std::string_view path) {
  const uint64_t size = FileSize(path);
  if (size > INT32_MAX) Fail(E_INVALIDARG, "The attachment is too large.");
  // Below 1048576 bytes the file is read whole and stored in one go; from exactly that size on it
  // is streamed.
  if (size < kLargeFile) {
    PutData(row, ReadWholeFile(path));
    return row->Store();
  }
  const ComPtr<IStream> stream = OpenFile(path);
  // Row and bytes form one change, committed only after the last block. An exception on the way
  // skips the Commit.
  AtomicChange change(files->GetStore());
  change.Start();
  Put(row, AttachmentRole::Size, static_cast<int32_t>(size));
  // The text of a new GUID holds the column's place until WriteLargeValue brings the bytes. The
  // row must be stored first, as the bytes are written to it by its id.
  Put(row, AttachmentRole::Data, Variant::FromBytes(GuidText(NewGuid())));
  row->Store();
  String buffer(kLargeFile, '\0');
  // The data column is taken to be the last of kAttachmentColumns, so a column added to that list
  // must go before it.
  WriteLargeValue(*files, row->Id(), kAttachmentColumns[std::size(kAttachmentColumns) - 1].name, size, [&] {
    uint32_t read = 0;
    ThrowIfFailed(stream->Read(buffer.data(), static_cast<uint32_t>(buffer.size()), &read));
    // The view covers only what was read, which may be less than the buffer, and it holds only
    // until the next call overwrites the buffer.
    return std::string_view(buffer.data(), read);
  });
  change.Commit();
}

// An empty text is written as null, so an update also clears what the file no longer has.
void PutDescription(IRow* row, const Attachment& file) {
  for (const TextMember& text : kDescription) {
    const String& value = file.*text.member;
    Put(row, text.role, value.empty() ? Variant::Null() : Variant(value));
  }
}

// A path in dataFile wins over the bytes in data.
void StoreWithData(ITable* files, IRow* row, const Attachment& file) {
  if (!file.dataFile.empty()) return StoreFromFile(files, row, file.dataFile);
  PutData(row, file.data);
  row->Store();
}

// EXIF information comes as a text or as the JSON that the text would hold.
void PutDescription(IJSONObject* json, IRow* row) {
  for (const TextMember& text : kDescription) {
    Variant value = json->GetVariant(text.key);
    // A value that is not there leaves its column alone, unlike in the overload for Attachment,
    // which clears it.
    if (value.Type() == VT_EMPTY) continue;
    if (value.Object() && text.role == AttachmentRole::ExifInfo) {
      JSONWriter writer;
      writer.Write({}, value);
      writer.Finish();
      value = writer.TakeText();
    }
    Put(row, text.role, value);
  }
}

void SaveBytes(std::string_view path, std::string_view bytes) {
  const ComPtr<IStream> stream = CreateFile(path);
  ThrowIfFailed(WriteBytes(stream, bytes));
  ThrowIfFailed(stream->Commit());
}

class Attachments final : public Object<IAttachments> {
 public:
  Attachments(ITable* parents, ITable* files, IRelationshipClass* link)
      : m_parents(parents), m_files(files), m_link(link) {}

  bool ByGlobalId() noexcept override { return m_link->Relationship().byGlobalId; }

  ComPtr<ITable> GetTable() override { return m_files; }
  ComPtr<IRelationshipClass> GetRelationship() override { return m_link; }

  // No cursor is open while `visit` runs, so it may edit.
  void Find(const AttachmentQuery& query, const Work<void(Attachment&)>& visit) override {
    // The whole list is read before the first visit, which closes the cursors and fixes the page
    // even if the visitor adds or deletes files.
    std::vector<Attachment> files = List(query);
    int64_t left = query.count;
    // Offset 2 and count 3 visit the files at 2, 3 and 4. A negative count never gets to zero and
    // so sets no limit; a negative offset starts at the front.
    for (size_t i = std::max<int64_t>(query.offset, 0); i < files.size() && left != 0; ++i, --left) {
      Attachment file = std::move(files[i]);
      // A file deleted since the listing is passed over but still uses up a place in the page.
      if (!query.data || ReadData(&file)) visit(file);
    }
  }

  int64_t Add(int64_t parent, const Attachment& file) override {
    const ComPtr<IRow> row = m_files->CreateRow();
    PutParent({.ids = IdSet{parent}}, row);
    if (!file.globalId.empty()) Put(row, AttachmentRole::GlobalId, file.globalId);
    PutDescription(row, file);
    StoreWithData(m_files, row, file);
    return row->Id();
  }

  // Replaces the whole description and the bytes too, even where `data` is empty; global id and
  // parent stay as they are.
  void Update(const Attachment& file) override {
    const ComPtr<IRow> row = m_files->GetRow(file.id);
    PutDescription(row, file);
    StoreWithData(m_files, row, file);
  }

  void Delete(int64_t id) override { m_files->GetRow(id)->Delete(); }

  void FillRow(IJSONObject* file, bool insert, std::string_view uploaded, IRow* row) override {
    if (insert) PutKeys(file, row);
    PutDescription(file, row);
    // The test is for a null pointer, not for length: an upload of zero bytes is still an upload
    // and is stored as an empty file.
    if (uploaded.data()) return PutData(row, uploaded);
    const std::optional<String> encoded = Member<String>(file, "data");
    if (!encoded && insert) Fail(E_INVALIDARG, "The attachment has no data.");
    // An update without data keeps the bytes it has; an insert has already failed above.
    if (!encoded) return;
    const std::optional<String> data = DecodeBase64(*encoded);
    if (!data) Fail(E_INVALIDARG, "The attachment's data is not Base64.");
    PutData(row, *data);
  }

  void StoreWithFile(IRow* row, std::string_view path) override { StoreFromFile(m_files, row, path); }

  void WriteJSON(const Attachment& file, std::string_view path, std::string_view url, JSONWriter& writer) override {
    // Saved before the object is begun, so a failure here leaves no half-written object in the
    // JSON. The caller must have had the bytes read, as they are not fetched here.
    if (!path.empty()) SaveBytes(path, file.data);
    writer.StartObject();
    writer.Write("attachmentId", file.id);
    writer.Write(c_globalId, file.globalId);
    writer.Write(c_parentGlobalId, file.parentGlobalId);
    for (const TextMember& text : kDescription) {
      if (!(file.*text.member).empty()) writer.Write(text.key, file.*text.member);
    }
    writer.Write(c_size, file.size);
    writer.Write(path.empty() ? "data" : "url", path.empty() ? EncodeBase64(file.data) : String(url));
    writer.EndObject();
  }

 private:
  // The object id of each, by global id.
  using Parents = std::unordered_map<String, int64_t>;

  QueryFilter ForParents(QueryFilter filter) const {
    filter.subFields = QuoteName(GlobalIdName(m_parents));
    return filter;
  }

  Parents FindParents(QueryFilter filter) const {
    return TakeParents(*m_parents->Search(ForParents(std::move(filter))), SIZE_MAX);
  }

  // Reads on from where the cursor stands. The count is tested before Next, so no row is fetched
  // and lost between two calls, and fewer than `most` parents tell the caller that the rows have
  // run out.
  Parents TakeParents(ICursor& rows, size_t most) const {
    const int globalId = rows.Find(GlobalIdName(m_parents));
    Parents parents;
    int64_t id = -1;
    while (parents.size() < most) {
      const Cell* cells = rows.Next(&id);
      if (!cells) break;
      parents.emplace(cells[globalId].View(), id);
    }
    return parents;
  }

  // All but their bytes and the object ids of their parents.
  std::vector<Attachment> ReadFiles(const AttachmentQuery& query, QueryFilter filter) const {
    const TableInfoPtr info = m_files->Info();
    filter.ids = NamedRows(m_files, query.ids, query.globalIds);
    if (!Trim(query.orderBy).empty()) filter.orderBy = query.orderBy + ", ";
    // The object id comes last in the order, so that files equal in the wanted order do not change
    // places between pages.
    filter.orderBy += QuoteName(info->fields[info->objectId].name);
    filter.where = query.where;
    std::vector<String> columns;
    for (const AttachmentColumn& column : kAttachmentColumns) {
      // Leaving out the data column keeps a listing from loading every file's bytes; ReadData
      // fetches them later.
      if (column.role != AttachmentRole::Data) columns.emplace_back(column.name);
    }
    filter.subFields = Join(columns, ", ");
    std::vector<Attachment> files;
    ForEachRow(m_files, std::move(filter), [&](ICursor& rows, const Cell* cells, int64_t id) {
      const auto cell = [&](AttachmentRole role) { return cells[RoleOf(rows.GetFields(), role)]; };
      Attachment file;
      file.id = id;
      file.size = cell(AttachmentRole::Size).IsNull() ? 0 : cell(AttachmentRole::Size).i;
      file.globalId = cell(AttachmentRole::GlobalId).View();
      file.parentGlobalId = cell(AttachmentRole::ParentKey).View();
      for (const TextMember& text : kDescription) file.*text.member = cell(text.role).View();
      if (Matches(file, query)) files.push_back(std::move(file));
    });
    return files;
  }

  // Parents are found by their global ids: the object ids noted in the table do not hold in a copy of the class.
  std::vector<Attachment> List(const AttachmentQuery& query) const {
    QueryFilter ofParents;
    ofParents.where = query.parentWhere;
    ofParents.ids = NamedRows(m_parents, query.parents, query.parentGlobalIds);
    // Named parents are the narrowest start, so their files are looked up directly.
    if (ofParents.ids) return FilesOf(FindParents(std::move(ofParents)), query);
    if (query.ids.IsEmpty() && query.globalIds.empty()) {
      if (auto files = ListByParents(query)) return *std::move(files);
    }
    // Begins with the files and then looks up only the parents they name. The parents' own
    // condition is still in the filter, so KeepOf drops files whose parent does not meet it.
    std::vector<Attachment> files = ReadFiles(query, {});
    ofParents.keyField = GlobalIdName(m_parents);
    for (const Attachment& file : files) ofParents.keys.push_back(file.parentGlobalId);
    return KeepOf(FindParents(std::move(ofParents)), std::move(files));
  }

  // Looks for the parents first, some at a time, until the page is full. Nothing once there were more parents than
  // there are files: then it is quicker to begin with these.
  std::optional<std::vector<Attachment>> ListByParents(const AttachmentQuery& query) const {
    constexpr int64_t kFewFiles = 1000;
    if (!m_files->HasMoreThan(kFewFiles, {})) return std::nullopt;
    // Files before the offset must be found too, as Find skips them itself: offset 20 and count 10
    // need 30.
    const int64_t wanted = query.count < 0 ? INT64_MAX : std::max<int64_t>(query.offset, 0) + query.count;
    const ComPtr<ICursor> rows = m_parents->Search(ForParents({.where = query.parentWhere}));
    std::vector<Attachment> files;
    int64_t seen = 0;
    // Batches grow from 100 to 200, 400 and 800 parents, so a page that fills early costs little.
    // After these four, 1500 have been seen, and the check below compares that with the number of
    // files for the first time.
    for (size_t most = 100; std::ssize(files) < wanted; most *= 2) {
      if (seen > kFewFiles && !m_files->HasMoreThan(seen, {})) return std::nullopt;
      const Parents parents = TakeParents(*rows, most);
      std::ranges::move(FilesOf(parents, query), std::back_inserter(files));
      if (parents.size() < most) break;
      seen += std::ssize(parents);
    }
    return files;
  }

  std::vector<Attachment> FilesOf(const Parents& parents, const AttachmentQuery& query) const {
    QueryFilter ofFiles{.keyField = m_link->Relationship().originForeignKey};
    for (const auto& [globalId, id] : parents) ofFiles.keys.push_back(globalId);
    return KeepOf(parents, ReadFiles(query, std::move(ofFiles)));
  }

  // Those of the parents, one parent after the other.
  static std::vector<Attachment> KeepOf(const Parents& parents, std::vector<Attachment> files) {
    // Files without a known parent go first, as `at` would throw for them. The stable sort then
    // keeps the order of the query within each parent.
    std::erase_if(files, [&](const Attachment& file) { return !parents.contains(file.parentGlobalId); });
    for (Attachment& file : files) file.parentId = parents.at(file.parentGlobalId);
    std::ranges::stable_sort(files, {}, &Attachment::parentId);
    return files;
  }

  // False for one that is gone.
  bool ReadData(Attachment* file) const {
    bool exists = false;
    ForEachRow(m_files, {.ids = IdSet{file->id}}, [&](ICursor& rows, const Cell* cells, int64_t) {
      file->data = cells[RoleOf(rows.GetFields(), AttachmentRole::Data)].View();
      exists = true;
    });
    return exists;
  }

  // The filter should pick a single parent, as only one entry of an unordered map is used. Global
  // id and object id are both noted, though listing goes by the global id.
  void PutParent(QueryFilter filter, IRow* row) const {
    const Parents parents = FindParents(std::move(filter));
    if (parents.empty()) Fail(E_NO_SUCH_ROW, "The attachment's parent does not exist.");
    Put(row, AttachmentRole::ParentKey, parents.begin()->first);
    Put(row, AttachmentRole::ParentObjectId, parents.begin()->second);
  }

  void PutKeys(IJSONObject* file, IRow* row) const {
    const String parent = Member<String>(file, c_parentGlobalId).value_or("");
    if (!GuidOf(parent)) Fail(E_NO_SUCH_ROW, "The attachment names no parent.");
    // What is stored is the global id as the parent's row has it, not as the client wrote it.
    PutParent(ByGlobalIds(m_parents, {parent}), row);
    if (const auto globalId = Member<String>(file, c_globalId)) Put(row, AttachmentRole::GlobalId, *globalId);
  }

  const ComPtr<ITable> m_parents, m_files;
  const ComPtr<IRelationshipClass> m_link;
};

}  // namespace

// Null for a table without attachments. The columns are checked here once, so that the lookups by
// role can count on them later.
ComPtr<IAttachments> ITable::GetAttachments() {
  const DatasetEntryPtr entry = GetStore().GetCatalogue()->Find(Info()->attachments);
  if (!entry) return nullptr;
  const ComPtr<IRelationshipClass> link = Owner().OpenRelationshipClass(entry->name);
  const ComPtr<ITable> files = link->GetDestinationClass();
  for (const AttachmentColumn& column : kAttachmentColumns) {
    if (files->Info()->fields.Find(column.name) >= 0) continue;
    Fail(E_NO_SUCH_FIELD, Format("The table '%s' lacks the field '%s'.", files->Name(), column.name));
  }
  return Make<Attachments>(this, files, link);
}

}  // namespace kelvo
