#pragma once

#include <vector>

#include "geodatabase/validation.h"
#include "sibling/sibling_server.h"
#include "sibling/visible_rows.h"

namespace orvane::validation {

// The classes of the map as the caller may see them: errors are about nothing else.
class PublishedClasses {
 public:
  void Read(const SiblingServer& server, IValidation* validation);

  // Each once, with the rows of all its layers and the fields that none of them hides.
  const std::vector<PublishedClass>& All() const { return m_classes; }
  // Null when no layer shows it.
  const PublishedClass* Find(std::string_view name) const;
  // Those whose first layer with a floor field shows that field, opened in `version`.
  std::vector<FloorLayer> GetFloorLayers(IWorkspace* version) const;

 private:
  // `updatable` chooses those of the view's rows that the caller may change.
  void Add(const LayerView& view, const Condition& updatable, ISpatialReference* errorReference);

  std::vector<PublishedClass> m_classes;
  std::vector<std::pair<String, String>> m_floorFields;  // class and field
};

}  // namespace orvane::validation
