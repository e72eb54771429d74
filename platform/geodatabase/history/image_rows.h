#pragma once

#include <memory>
#include <vector>

#include "geodatabase/history.h"

// Images of the history table, read as rows of their class.
namespace kelvo {

class ITable;
class Store;
struct ICursor;

// One changed row and the numbers of its two images. `before` is 0 for an insert; `after` of a delete is the image
// with the row's last values.
struct ImagePair {
  int64_t objectId = 0;
  Change kind = Change::Update;
  int64_t before = 0, after = 0;
};

// Ascending by object id.
using ImagePairs = std::vector<ImagePair>;

// One image for each of some rows. While it lives, SQL finds them by kelvo_image(place, object id), and all of
// them by kelvo_images(place).
class ImageSet {
 public:
  ImageSet(Store& store, ImagePairs pairs, int64_t ImagePair::* side);
  ImageSet(const ImageSet&) = delete;
  ImageSet& operator=(const ImageSet&) = delete;
  ~ImageSet();

  const ImagePairs& Pairs() const { return m_pairs; }
  // 0 for a row that is not in the set.
  int64_t ImageOf(int64_t objectId) const;
  String ImagesAsJson() const;
  TableSource Source(int32_t dataset) const;

 private:
  std::shared_ptr<Store> m_store;
  ImagePairs m_pairs;
  int64_t ImagePair::* m_side;
  size_t m_place;
};

namespace history {

// One side of the pairs as rows of the table, in their order. Of `form`, which may be null, only the fields and the
// output reference count. An image that an undo takes away meanwhile fails the cursor.
ComPtr<ICursor> OpenImages(ITable& table, ImagePairs pairs, int64_t ImagePair::* side,
                           const QueryFilter* form = nullptr);
// Keeps the pairs whose image `after` meets the filter.
void KeepMatching(ITable& table, const QueryFilter& filter, ImagePairs* pairs);

}  // namespace history
}  // namespace kelvo
