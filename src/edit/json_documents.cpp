#include "edit/json_documents.h"

#include <optional>

#include "base/text.h"
#include "com/error_info.h"
#include "edit/json_scanner.h"
#include "json/in_place.h"
#include "json/vocabulary.h"
#include "request/uploads.h"

namespace orvane {
namespace {

class FeaturesInArray final : public FeatureList {
 public:
  explicit FeaturesInArray(IJSONArray* array) : m_array(array) {}

  HRESULT Next(IJSONObject** feature) override {
    while (m_next < m_array->Count()) {
      if (const HRESULT found = PeekObject(m_array, m_next++, feature); found != S_FALSE) return found;
    }
    return S_FALSE;
  }
  void Rewind() override { m_next = 0; }

 private:
  ComPtr<IJSONArray> m_array;
  int32_t m_next = 0;
};

struct Upload {
  String id;
  ComPtr<IStream> stream;

  HRESULT Reading(const auto& read) const {
    const HRESULT result = Guarded(read);
    return Failed(result) ? Refuse(E_INVALIDARG, Format("Failed to parse uploadID: %s into a JSON.", id)) : result;
  }
};

// An element that is of no use must still be JSON, or a broken file would lose edits in silence.
HRESULT PassOverValue(JSONScanner& scanner) { return MakeJSONArray()->Parse(Format("[%s]", scanner.TakeValue())); }

class FeaturesInUpload final : public FeatureList {
 public:
  // `start` lies behind the opening bracket.
  FeaturesInUpload(Upload upload, uint64_t start) : m_upload(std::move(upload)), m_start(start) {}

  HRESULT Next(IJSONObject** feature) override {
    return m_ended ? S_FALSE : m_upload.Reading([&] { return ReadNext(feature); });
  }
  void Rewind() override {
    m_scanner.reset();
    m_count = 0;
    m_ended = false;
  }

 private:
  HRESULT ReadNext(IJSONObject** feature) {
    if (!m_scanner) m_scanner.emplace(m_upload.stream, m_start);
    while (m_scanner->HasMore(']', m_count++)) {
      if (m_scanner->Peek() == '{') return ParseJSON(m_scanner->TakeValue(), feature);
      m_scanner->TakeValue();
    }
    m_scanner.reset();
    m_ended = true;
    return S_FALSE;
  }

  Upload m_upload;
  uint64_t m_start;
  // Only while the list is read: an upload may have thousands of lists, and each scanner has a buffer.
  std::optional<JSONScanner> m_scanner;
  size_t m_count = 0;
  bool m_ended = false;
};

HRESULT ScanFeatures(const Upload& upload, JSONScanner& scanner, std::unique_ptr<FeatureList>* features) {
  scanner.Expect('[');
  const uint64_t start = scanner.Position();
  for (size_t count = 0; scanner.HasMore(']', count); ++count) {
    if (scanner.Peek() != '{') {
      RETURN_IF_FAILED(PassOverValue(scanner));
      continue;
    }
    scanner.TakeValue();
    if (!*features) *features = std::make_unique<FeaturesInUpload>(upload, start);
  }
  return S_OK;
}

HRESULT Scan(const Upload& upload, JSONScanner& scanner, JSONTableEdits* edits) {
  std::unique_ptr<FeatureList> adds, updates;
  std::vector<String> others;
  scanner.Expect('{');
  for (size_t count = 0; scanner.HasMore('}', count); ++count) {
    const String key(scanner.TakeValue());
    scanner.Expect(':');
    auto* features = key == R"("adds")" ? &adds : key == R"("updates")" ? &updates : nullptr;
    if (features && scanner.Peek() == '[') {
      features->reset();
      RETURN_IF_FAILED(ScanFeatures(upload, scanner, features));
    } else {
      others.push_back(Format("%s:%s", key, scanner.TakeValue()));
    }
  }
  ComPtr<IJSONObject> members;
  RETURN_IF_FAILED(ParseJSON(Format("{%s}", Join(others, ",")), members.Out()));
  *edits = TableEditsIn(members);
  if (adds) edits->adds = std::move(adds);
  if (updates) edits->updates = std::move(updates);
  return S_OK;
}

HRESULT Scan(const Upload& upload, JSONScanner& scanner, std::vector<JSONTableEdits>* edits) {
  scanner.Expect('[');
  for (size_t count = 0; scanner.HasMore(']', count); ++count) {
    RETURN_IF_FAILED(scanner.Peek() == '{' ? Scan(upload, scanner, &edits->emplace_back()) : PassOverValue(scanner));
  }
  return S_OK;
}

// UTF-8 is read where it lies, from `start` on; UTF-16 is converted as a whole.
HRESULT OpenText(const String& file, ComPtr<IStream>* stream, uint64_t* start) {
  RETURN_IF_FAILED(OpenFile(file, stream->Out()));
  char first[3];
  uint32_t read = 0;
  RETURN_IF_FAILED((*stream)->Read(first, sizeof first, &read));
  const std::string_view mark(first, read);
  *start = mark == "\xEF\xBB\xBF" ? mark.size() : 0;
  if (!mark.starts_with("\xFF\xFE") && !mark.starts_with("\xFE\xFF")) return S_OK;

  String bytes, text;
  RETURN_IF_FAILED(ReadWholeFile(file, &bytes));
  RETURN_IF_FAILED(DecodeText(bytes, &text));
  ComPtr<IMemoryStream> converted;
  RETURN_IF_FAILED(CreateMemoryStream(std::move(text), converted.Out()));
  *stream = converted;
  return S_OK;
}

HRESULT ScanUpload(std::string_view id, auto* edits, uint64_t* size) {
  Upload upload{String(id)};
  return upload.Reading([&] {
    UploadedItemData item;
    RETURN_IF_FAILED(FetchUpload(id, &item));
    *size = item.size;
    uint64_t start = 0;
    RETURN_IF_FAILED(OpenText(item.localPath, &upload.stream, &start));
    JSONScanner scanner(upload.stream, start);
    RETURN_IF_FAILED(Scan(upload, scanner, edits));
    scanner.ExpectEnd();
    return S_OK;
  });
}

}  // namespace

ComPtr<IJSONArray> ArrayIn(IJSONObject* object, std::string_view key) {
  return Member<ComPtr<IJSONArray>>(object, key).value_or(nullptr);
}

std::unique_ptr<FeatureList> FeaturesIn(IJSONArray* array) {
  for (int32_t i = 0; array && i < array->Count(); ++i) {
    if (array->Kind(i) == JSONKind::object) return std::make_unique<FeaturesInArray>(array);
  }
  return nullptr;
}

JSONTableEdits TableEditsIn(IJSONObject* object) {
  return {FeaturesIn(ArrayIn(object, gAdds)), FeaturesIn(ArrayIn(object, gUpdates)), object};
}

std::vector<JSONTableEdits> TableEditsIn(IJSONArray* array) {
  std::vector<JSONTableEdits> tables;
  for (int32_t i = 0; array && i < array->Count(); ++i) {
    ComPtr<IJSONObject> entry;
    if (array->Get(i, entry.Out()) == S_OK) tables.push_back(TableEditsIn(entry));
  }
  return tables;
}

HRESULT ReadUploadedEdits(std::string_view uploadId, JSONTableEdits* edits, uint64_t* size) {
  return ScanUpload(uploadId, edits, size);
}

HRESULT ReadUploadedEdits(std::string_view uploadId, std::vector<JSONTableEdits>* edits, uint64_t* size) {
  return ScanUpload(uploadId, edits, size);
}

}  // namespace orvane
