#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "json/document.h"
#include "module/platform.h"

// Edits in JSON, in one form whether the request holds them or an uploaded file, whose features stay in the file.
namespace orvane {

// The objects of one array; its other elements are passed over.
class FeatureList {
 public:
  virtual ~FeatureList() = default;

  // Null at the end.
  virtual ComPtr<IJSONObject> Next() = 0;
  virtual void Rewind() = 0;
};

// Null for an array that is null or has no object.
std::unique_ptr<FeatureList> FeaturesIn(IJSONArray* array);

// The object that holds the edits of one table.
struct JSONTableEdits {
  // Null where there are none.
  std::unique_ptr<FeatureList> adds, updates;
  // "id", "deletes" and the like. Of an upload "adds" and "updates" are empty here.
  ComPtr<IJSONObject> members;
};

JSONTableEdits TableEditsIn(IJSONObject* object);
// One for each object of the array, which may be null.
std::vector<JSONTableEdits> TableEditsIn(IJSONArray* array);

// The same of an upload that is one object, or one array. Whatever is wrong with it, found now or when its features are
// read, is E_INVALIDARG with words that name the upload.
JSONTableEdits ReadUploadedLayerEdits(std::string_view uploadId, uint64_t* size);
std::vector<JSONTableEdits> ReadUploadedServiceEdits(std::string_view uploadId, uint64_t* size);

}  // namespace orvane
