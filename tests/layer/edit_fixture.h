#pragma once

#include "com/work.h"
#include "edit/rows/row_edits.h"
#include "geodatabase/work.h"
#include "test_layers.h"

namespace orvane::test {

using Texts = std::vector<String>;

inline constexpr char kGuidA[] = "{AAAAAAAA-0000-4000-8000-00000000000A}";
inline constexpr char kGuidB[] = "{BBBBBBBB-0000-4000-8000-00000000000B}";
inline constexpr char kGuidC[] = "{CCCCCCCC-0000-4000-8000-00000000000C}";
inline constexpr char kGuidD[] = "{DDDDDDDD-0000-4000-8000-00000000000D}";

// The value "shape" becomes the geometry.
DataObjects Objects(const std::vector<Values>& rows);

class EditTest : public LayerTest {
 protected:
  EditTest() { options.rollbackOnFailure = false; }

  // Runs it as the edit engine does: saved after a success, else undone.
  HRESULT InUnit(const GraphicFeatureLayer& layer, const Work<void()>& edit);
  HRESULT AddRows(const GraphicFeatureLayer& layer, const DataObjects& rows);
  HRESULT UpdateRows(const GraphicFeatureLayer& layer, const DataObjects& rows);

  // For the layers started afterwards; "ann" asks.
  void LetOnlyOwnersEdit();
  // "7 ok", or the object id and the kind of error: "-1 16". Other codes than kinds stand in hexadecimal.
  Texts Results() const;

  EditOptions options;
  EditOutcome outcome;
};

}  // namespace orvane::test
