#pragma once

#include <string_view>
#include <vector>

#include "com/unknown.h"
#include "com/work.h"
#include "geodatabase/types.h"
#include "sql/condition.h"

// The files that belong to the rows of a class.
namespace kelvo {

class Fields;
class IJSONObject;
class IRelationshipClass;
class IRow;
class ITable;
class JSONWriter;

struct Attachment {
  int64_t id = -1, parentId = -1, size = 0;
  String globalId, parentGlobalId, name, contentType, keywords, exifInfo, data, url;
  int32_t transport = 1;  // 1 embedded, 2 by address
  String dataFile;        // The path of a file that has the bytes, in place of `data`; only for writing.

  bool operator==(const Attachment&) const = default;
};

template <>
struct ValueTraits<Attachment> {
  static constexpr Guid kIids[] = {
      "74060067-8955-44DA-8653-C18F388893CE"_guid, "5BFA0105-DFD2-443D-8FBC-E29F749743A0"_guid,
      "289E0BC8-26F4-4391-8A4B-87D6E133DFF4"_guid, "D91F4E20-AC0B-4FF7-82AF-75643C804E62"_guid,
      "582D7710-4531-4D49-8F8F-C2A98D020262"_guid};
  static const ValueType kType;
};
using IAttachment = IValueObject<Attachment>;

template <>
struct ValueTraits<std::vector<ComPtr<IAttachment>>> {
  static constexpr Guid kIids[] = {"7D02063D-57A2-4607-9D78-753526030802"_guid,
                                   "FC8174E2-F15E-4ABA-8C47-78CA3EBCB0B4"_guid};
  static const ValueType kType;  // "ArrayOfAttachmentData"
};
using IAttachmentArray = IValueObject<std::vector<ComPtr<IAttachment>>>;

// For MakeObject: the forms that SOAP callers know. An info is written without transport, bytes and address.
extern const ValueType kAttachmentDataType, kAttachmentInfoType, kAttachmentInfoArrayType;

inline constexpr Guid kAttachmentClass = "6BB22B36-EEF6-4945-83DB-0BE9D010CF6B"_guid;
inline constexpr Guid kAttachmentInfoClass = "B78722FB-E016-40B7-BC4E-CBAF9C74E7DC"_guid;
inline constexpr Guid kAttachmentDataClass = "0B8EBBC6-7944-4AF8-9914-C2946CEDD8EB"_guid;
inline constexpr Guid kAttachmentDataArrayClass = "99AD256B-EEF2-406C-AE5C-F11F7A3AF7F3"_guid;
inline constexpr Guid kAttachmentInfoArrayClass = "0B85E7B3-5FF9-457A-A3EF-1043E2CC1611"_guid;

// All criteria hold together; an empty one is none. Parents by id and by global id add up, as do the files' own ids.
struct AttachmentQuery {
  IdSet parents, ids;
  std::vector<String> parentGlobalIds, globalIds;
  std::vector<String> types;     // content types ("image/png") or their second half ("png"); any of them
  std::vector<String> keywords;  // any of them, case ignored
  Condition parentWhere, where;
  String orderBy;  // among the files of one parent
  int64_t minSize = 0, maxSize = -1, offset = 0, count = -1;
  bool data = false;
};

enum class AttachmentRole {
  Name,
  Data,
  ContentType,
  ParentObjectId,
  ParentKey,
  AttachmentId,
  GlobalId,
  Size,
  Keywords,
  ExifInfo,
};

// The files of a class's rows, in the state of that class.
struct IAttachments : IUnknown {
  static constexpr Guid kIids[] = {"8FA8C2B0-5EA0-47C3-BBD2-509487498154"_guid,
                                   "912D2FA1-E8AC-4A19-8D79-6EEAB3D29E30"_guid};

  // How files name their parent.
  virtual bool ByGlobalId() noexcept = 0;
  virtual ComPtr<ITable> GetTable() = 0;
  virtual ComPtr<IRelationshipClass> GetRelationship() = 0;
  // One at a time, those of a parent together. Unknown ids are passed over.
  virtual void Find(const AttachmentQuery& query, const Work<void(Attachment&)>& visit) = 0;
  // Gives the new id. E_NO_SUCH_ROW for an unknown parent or file. A global id in `file` is kept.
  virtual int64_t Add(int64_t parent, const Attachment& file) = 0;
  // The parent stays.
  virtual void Update(const Attachment& file) = 0;
  virtual void Delete(int64_t id) = 0;
  // Fills a row of the attachment table from a client's JSON. `uploaded` are the bytes of an uploaded file; with no
  // text at all they are read from the JSON as Base64.
  virtual void FillRow(IJSONObject* file, bool insert, std::string_view uploaded, IRow* row) = 0;
  // Stores a filled row with the bytes of that file, of which it reads a piece at a time.
  virtual void StoreWithFile(IRow* row, std::string_view path) = 0;
  // One element of an array. With a path the bytes go there and the entry has the address.
  virtual void WriteJSON(const Attachment& file, std::string_view path, std::string_view url, JSONWriter& writer) = 0;
};

// The position of that column among the fields of an attachment table, or -1.
int RoleOf(const Fields& fields, AttachmentRole role);

// JPEG, PNG, GIF and WebP. All else stays as it is, with S_FALSE: other types, smaller pictures, and those that are too
// large or broken.
HRESULT ResizeImage(Attachment* file, int32_t width);

}  // namespace kelvo
