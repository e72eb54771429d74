/*
 * Finds the tables and feature lists of JSON edits, in parsed arrays or in an uploaded file. An
 * upload is scanned once from end to end: small members are parsed, while for adds and updates
 * only the position of the list is kept. FeaturesInUpload later goes back to that position and
 * parses one feature at a time, so a long list is never held as parsed objects. Both kinds of list
 * pass over elements that are not objects.
 */
#include "edit/json_documents.h"

#include <optional>

#include "base/text.h"
#include "edit/json_scanner.h"
#include "json/in_place.h"
#include "json/vocabulary.h"
#include "request/uploads.h"

namespace orvane {
namespace {

class FeaturesInArray final : public FeatureList {
 public:
  explicit FeaturesInArray(IJSONArray* array) : m_array(array) {}

  ComPtr<IJSONObject> Next() override {
    ComPtr<IJSONObject> feature;
    while (!feature && m_next < m_array->Count()) feature = PeekObject(m_array, m_next++);
    return feature;
  }
  void Rewind() override { m_next = 0; }

 private:
  // Keeps the array alive for as long as the list is.
  ComPtr<IJSONArray> m_array;
  int32_t m_next = 0;
};

// Each FeaturesInUpload has a copy, and the copies share one stream.
struct Upload {
  String id;
  ComPtr<IStream> stream;

  auto Reading(const auto& read) const {
    try {
      return read();
    } catch (...) {
      // Every failure in `read`, from fetching the file to parsing a feature, becomes this one
      // error that names the upload.
      Fail(E_INVALIDARG, Format("Failed to parse uploadID: %s into a JSON.", id));
    }
  }
};

// An element that is of no use must still be JSON, or a broken file would lose edits in silence.
void PassOverValue(JSONScanner& scanner) { ParseJSON<IJSONArray>(Format("[%s]", scanner.TakeValue())); }

class FeaturesInUpload final : public FeatureList {
 public:
  // `start` lies behind the opening bracket.
  FeaturesInUpload(Upload upload, uint64_t start) : m_upload(std::move(upload)), m_start(start) {}

  ComPtr<IJSONObject> Next() override {
    // At the end the scanner is gone, and ReadNext would make a new one and begin again. m_ended
    // makes further calls return null until Rewind.
    return m_ended ? nullptr : m_upload.Reading([&] { return ReadNext(); });
  }
  void Rewind() override {
    m_scanner.reset();
    m_count = 0;
    m_ended = false;
  }

 private:
  ComPtr<IJSONObject> ReadNext() {
    ComPtr<IJSONObject> feature;
    if (!m_scanner) m_scanner.emplace(m_upload.stream, m_start);
    // m_count includes elements that are passed over. For [7,{"a":1}] HasMore is asked with 0 and
    // then 1 before the feature is returned, and with 2 on the next call.
    while (!feature && m_scanner->HasMore(']', m_count++)) {
      // The kind must be looked at first, since TakeValue moves past the element.
      const bool isObject = m_scanner->Peek() == '{';
      const std::string_view value = m_scanner->TakeValue();
      if (isObject) feature = ParseJSON(value);
    }
    m_ended = !feature;
    if (m_ended) m_scanner.reset();
    return feature;
  }

  Upload m_upload;
  uint64_t m_start;
  // Only while the list is read: an upload may have thousands of lists, and each scanner has a buffer.
  std::optional<JSONScanner> m_scanner;
  size_t m_count = 0;
  bool m_ended = false;
};

// Returns null if the list holds no object, as for [] and [7], which matches FeaturesIn. Features
// are only stepped over here; Next parses them.
std::unique_ptr<FeatureList> ScanFeatures(const Upload& upload, JSONScanner& scanner) {
  std::unique_ptr<FeatureList> features;
  scanner.Expect('[');
  const uint64_t start = scanner.Position();
  for (size_t count = 0; scanner.HasMore(']', count); ++count) {
    if (scanner.Peek() != '{') {
      PassOverValue(scanner);
      continue;
    }
    scanner.TakeValue();
    if (!features) features = std::make_unique<FeaturesInUpload>(upload, start);
  }
  return features;
}

JSONTableEdits ScanTable(const Upload& upload, JSONScanner& scanner) {
  std::unique_ptr<FeatureList> adds, updates;
  std::vector<String> others;
  scanner.Expect('{');
  for (size_t count = 0; scanner.HasMore('}', count); ++count) {
    // The key is raw text with its quotes, so the comparisons below include them. It is copied
    // because the scanner moves on.
    const String key(scanner.TakeValue());
    scanner.Expect(':');
    auto* features = key == R"("adds")" ? &adds : key == R"("updates")" ? &updates : nullptr;
    if (features && scanner.Peek() == '[') {
      *features = ScanFeatures(upload, scanner);
      // The empty array keeps the member visible to the later checks of names and forms.
      // {"id":2,"adds":[{"a":1}]} is parsed as {"id":2,"adds":[]}.
      others.push_back(key + ":[]");
    } else {
      // This also takes an adds or updates that is not an array, so that CheckForms can refuse it.
      others.push_back(Format("%s:%s", key, scanner.TakeValue()));
    }
  }
  const ComPtr<IJSONObject> members = ParseJSON(Format("{%s}", Join(others, ",")));
  JSONTableEdits edits = TableEditsIn(members);
  // TableEditsIn finds no features in the empty arrays, so the scanned lists are put in
  // afterwards.
  if (adds) edits.adds = std::move(adds);
  if (updates) edits.updates = std::move(updates);
  return edits;
}

std::vector<JSONTableEdits> ScanTables(const Upload& upload, JSONScanner& scanner) {
  std::vector<JSONTableEdits> tables;
  scanner.Expect('[');
  for (size_t count = 0; scanner.HasMore(']', count); ++count) {
    if (scanner.Peek() == '{') {
      tables.push_back(ScanTable(upload, scanner));
    } else {
      PassOverValue(scanner);
    }
  }
  return tables;
}

// UTF-8 is read where it lies, from `start` on; UTF-16 is converted as a whole.
ComPtr<IStream> OpenText(const String& file, uint64_t* start) {
  ComPtr<IStream> stream = OpenFile(file);
  char first[3];
  uint32_t read = 0;
  ThrowIfFailed(stream->Read(first, sizeof first, &read));
  // Only the bytes that were read count, as a file may be shorter than three. A UTF-8 mark sets
  // `start` to 3; without a mark it is 0.
  const std::string_view mark(first, read);
  *start = mark == "\xEF\xBB\xBF" ? mark.size() : 0;
  if (!mark.starts_with("\xFF\xFE") && !mark.starts_with("\xFE\xFF")) return stream;

  return CreateMemoryStream(DecodeText(ReadWholeFile(file)));
}

// `scan` reads the one value that the upload holds.
auto ScanUpload(std::string_view id, uint64_t* size, const auto& scan) {
  Upload upload{String(id)};
  return upload.Reading([&] {
    const UploadedItemData item = FetchUpload(id);
    *size = item.size;
    uint64_t start = 0;
    // The stream must be in `upload` before the scan, because the lists made there copy it.
    upload.stream = OpenText(item.localPath, &start);
    JSONScanner scanner(upload.stream, start);
    auto edits = scan(upload, scanner);
    // Text after the one value fails the upload.
    scanner.ExpectEnd();
    return edits;
  });
}

}  // namespace

// Null means that there is nothing to read: a missing array, an empty one, or one without an
// object.
std::unique_ptr<FeatureList> FeaturesIn(IJSONArray* array) {
  for (int32_t i = 0; array && i < array->Count(); ++i) {
    if (array->Kind(i) == JSONKind::object) return std::make_unique<FeaturesInArray>(array);
  }
  return nullptr;
}

// `object` stays whole as the members, so the other edits can be read from it later.
JSONTableEdits TableEditsIn(IJSONObject* object) {
  return {FeaturesIn(ArrayIn(object, c_adds)), FeaturesIn(ArrayIn(object, c_updates)), object};
}

std::vector<JSONTableEdits> TableEditsIn(IJSONArray* array) {
  std::vector<JSONTableEdits> tables;
  for (int32_t i = 0; array && i < array->Count(); ++i) {
    ComPtr<IJSONObject> entry;
    // Entries that are not objects are passed over, as ScanTables does for an upload.
    if (array->Get(i, &entry)) tables.push_back(TableEditsIn(entry));
  }
  return tables;
}

JSONTableEdits ReadUploadedLayerEdits(std::string_view uploadId, uint64_t* size) {
  return ScanUpload(uploadId, size, ScanTable);
}

std::vector<JSONTableEdits> ReadUploadedServiceEdits(std::string_view uploadId, uint64_t* size) {
  return ScanUpload(uploadId, size, ScanTables);
}

}  // namespace orvane
