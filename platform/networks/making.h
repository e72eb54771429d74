#pragma once

#include <string_view>

#include "networks/controller.h"

// The steps by which a controller and its classes come to be. Each makes only what is missing, and throws.
namespace kelvo {

// The controller in the feature dataset of that name (empty: at top level), both made when they are missing. The
// reference, which may be null, is for a new feature dataset.
ComPtr<IControllerDataset> EnsureController(IWorkspace* workspace, DatasetType type, std::string_view name,
                                            std::string_view featureDataset, ISpatialReference* reference);

// Lists a class of the user's in `control` as `member` says, and moves it into the controller's feature dataset unless
// it is in one. E_INVALIDARG for a class without branches, of another reference, or of another such controller.
void TakeInClass(IControllerDataset* controller, ITable* table, ControllerClass member, Control* control);

// A class that the controller makes for itself.
struct SystemClass {
  ClassRole role = ClassRole::None;
  std::string_view suffix;  // behind the controller's name
  GeometryType shapes = GeometryType::None;
  Fields fields;                          // besides object id, shape and GLOBALID
  std::vector<std::string_view> indexed;  // each has an index of its own
};

inline constexpr std::string_view kGlobalIdColumn = "GLOBALID";

// Makes it, with branches and in the controller's feature dataset, unless `control` has a class of its role.
void EnsureSystemClass(IControllerDataset* controller, const SystemClass& wanted, Control* control);

}  // namespace kelvo
