#pragma once

#include <functional>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "base/property_set.h"
#include "base/request_errors.h"
#include "base/text.h"
#include "com/error_info.h"
#include "networks/parcels.h"
#include "networks/windows.h"

// The rows of a fabric, for one operation. All of parcels/ throws HResultError, and the operation is undone.
namespace kelvo::parcels {

using namespace parcelColumns;

// For what the caller can mend, in the request or in the data.
template <class... Arguments>
[[noreturn]] void FailRequest(HRESULT code, std::string_view format, const Arguments&... arguments) {
  Fail(RefuseRequest(code, Format(format, arguments...)));
}

struct FabricClass {
  ComPtr<ITable> table;
  ClassRole role = ClassRole::None;
  int32_t parcelType = 0;
};

// A row, stored or not yet. Copies share it.
struct Feature {
  Variant operator[](std::string_view column) const { return ValueIn(row, column); }
  std::optional<double> Number(std::string_view column) const;
  // The null GUID for none.
  Guid GuidIn(std::string_view column) const;
  Guid GlobalId() const;
  bool IsSet(std::string_view flag) const { return (*this)[flag].Integer() != 0; }
  bool Is(const Feature& other) const { return of == other.of && row->Id() == other.row->Id(); }
  // For messages.
  String Name() const;

  void Put(std::string_view column, const Variant& value) const { PutInto(row, column, value); }
  void PutGuid(std::string_view column, const Guid& id) const;
  void Reshape(Shape changed);
  void Store() const { row->Store(); }

  const FabricClass* of = nullptr;
  ComPtr<IRow> row;
  Shape shape;
};

using Features = std::vector<Feature>;
using Boxes = std::vector<Envelope>;
using Choice = bool (*)(const Feature&);

bool IsAny(const Feature&);
bool IsCurrent(const Feature& feature);
bool IsRetired(const Feature& feature);
// Of a polygon: current, and no seed.
bool IsParcel(const Feature& polygon);
// Without one it is the ground floor.
int64_t FloorOf(const Feature& feature);

Boxes BoxesOf(const Features& features);
Boxes BoxesOf(std::span<const Vertex> places);
std::vector<const Shape*> ShapesOf(const Features& features);
std::map<const FabricClass*, Features> ByClass(const Features& features);
void Append(Features more, Features* features);
// Where the model has heights, a vertex without one gets that of the nearest place on the model's boundary.
Shape WithHeights(Shape shape, const Shape& model);

class Ledger {
 public:
  // Throws unless the fabric has records and points, and each class its columns.
  explicit Ledger(IParcelFabric* fabric);

  IWorkspace* Workspace() const { return m_workspace; }
  ISpatialReference* Reference() const { return m_reference; }
  double Tolerance() const { return m_reference->Tolerance().xy; }

  // All of these roles, in the order of the roles.
  std::vector<const FabricClass*> Classes(std::initializer_list<ClassRole> roles) const;
  const FabricClass& Class(ClassRole role) const;
  const FabricClass& Named(std::string_view name) const;
  // Null for a stranger.
  const FabricClass* ClassOf(ITable* table) const;
  // The polygons of the parcel type to which the named class belongs.
  const FabricClass& ParcelsNamed(std::string_view name) const;
  // The other class of a parcel type; null when it has none.
  const FabricClass* Partner(const FabricClass& one) const;

  // With `isNeeded` false the null GUID passes.
  void CheckRecord(const Guid& record, bool isNeeded) const;

  // In their order, each once; they must be of these roles. None at all is E_INVALIDARG.
  Features Find(const Parcels& named, std::initializer_list<ClassRole> roles) const;
  Features Find(const FabricClass& in, std::span<const Guid> ids) const;
  // Those that there are.
  Features FindPresent(const FabricClass& in, std::span<const Guid> ids) const;
  // Those that are current and no seeds, or E_INVALIDARG.
  Features FindParcels(const Parcels& named) const;
  Features Search(const FabricClass& in, QueryFilter filter, Choice choice = IsAny) const;
  // At least those within the tolerance of the boxes, by ascending id. A null class has none.
  Features Around(const FabricClass* in, const Boxes& boxes, Choice choice) const;

 private:
  IParcelFabric* m_fabric;
  ComPtr<IWorkspace> m_workspace;
  ComPtr<ISpatialReference> m_reference;
  std::vector<FabricClass> m_classes;
};

// Where the values of a new row come from.
struct Heritage {
  // By column name, but not its ids and the columns of records, areas and misclose.
  const Feature* source = nullptr;
  // Below 0: the default. Unless given: the source's, where the class has it.
  std::optional<int32_t> subtype;
};

// A row that is not stored yet.
Feature Draft(const FabricClass& of, Shape shape, const Guid& record, const Heritage& heritage = {});
void CopyColumns(const Feature& from, const Feature& to, std::span<const std::string_view> columns);
// Values that a client has chosen, checked like those of any update: domains and subtypes hold. They may be null.
void Override(const Feature& feature, IPropertySet* overrides);
// Those that know other rows of the feature, such as its photos or its owners.
std::vector<ComPtr<IRelationshipClass>> RelationshipsOf(const Ledger& ledger, const Feature& feature);
// Before a feature is deleted whose photos, parts or pairs would go with it.
void RefuseDependents(const Ledger& ledger, const Feature& feature);
// Retires it by the record; deletes it where that is null.
void Retire(const Feature& feature, const Guid& record);

}  // namespace kelvo::parcels
