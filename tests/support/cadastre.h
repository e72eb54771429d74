#pragma once

#include <gmock/gmock.h>

#include "geodatabase/work.h"
#include "networks/parcel_operations.h"
#include "support/land.h"

namespace kelvo::test {

inline constexpr int32_t kSquareMetres = 109404, kSquareFeet = 9002;

// The fabric of a Cadastre as one version has it, in an open unit of work. Shapes are given in metres on its ground.
class CadastreView {
 public:
  CadastreView(const Ground& ground, const ComPtr<IWorkspace>& version);

  ComPtr<ITable> Open(std::string_view table) const { return version->OpenTable(table); }

  // One operation on the fabric.
  template <class Result, class... Parameters>
  HRESULT Attempt(Result (*operation)(const parcels::Ledger&, Parameters...),
                  std::type_identity_t<Parameters>... parameters) const {
    return Guarded(
        [&] { parcels::Edit(fabric, [&](const parcels::Ledger& ledger) { operation(ledger, parameters...); }); });
  }
  // The same, and throws when it fails.
  template <class Result, class... Parameters>
  Result Edit(Result (*operation)(const parcels::Ledger&, Parameters...),
              std::type_identity_t<Parameters>... parameters) const {
    if constexpr (std::is_void_v<Result>) {
      Must(Attempt(operation, parameters...));
    } else {
      Result result;
      Must(Guarded([&] {
        parcels::Edit(fabric, [&](const parcels::Ledger& ledger) { result = operation(ledger, parameters...); });
      }));
      return result;
    }
  }

  Guid NewRecord() const;
  ParcelReference Add(std::string_view table, const Variant& shape, Values values = {}) const;
  // A line for each side, for which there is none yet, and the parcel that Build makes of them.
  ParcelReference Survey(std::string_view type, const Vertices& corners, const Values& values = {}) const;
  Parcels Find(std::string_view table, std::string_view where = "RetiredByRecord IS NULL") const;
  // The current polygon or point there.
  ParcelReference At(std::string_view table, double x, double y) const;
  Shape ShapeOf(const ParcelReference& feature) const;
  void Set(const ParcelReference& feature, const Values& values) const;
  // As Rows, of the current ones.
  std::vector<String> Current(std::string_view table, std::string_view fields) const;
  // Every row of the fabric.
  std::vector<String> Everything() const;
  std::vector<String> Errors() const { return Validated(TopologyOf(Open("tax"))); }

  const Ground ground;
  ComPtr<IWorkspace> version;
  ComPtr<IParcelFabric> fabric;
  Guid record;
};

// A fabric with the types "tax" and "lots".
class Cadastre : public PlannedGeodatabase, public CadastreView {
 public:
  explicit Cadastre(const Ground& ground = {"Plain", kTestReference, {0, 0}, 1});

  using CadastreView::Open;

  EditGuard unit;
};

inline Vertices Corners(double xMin, double yMin, double xMax, double yMax) {
  return {{xMin, yMin}, {xMax, yMin}, {xMax, yMax}, {xMin, yMax}};
}

inline Values Stated(double area, int32_t unit = kSquareMetres) {
  return {{"StatedArea", area}, {"StatedAreaUnit", unit}};
}

}  // namespace kelvo::test
