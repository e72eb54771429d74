#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>
#include <vector>

#include "com/date.h"
#include "com/variant.h"
#include "xml/value_object.h"

// The codes and small values that all of the geodatabase passes round.
namespace kelvo {

enum class DatasetType : int32_t {
  AnyDataset = 1,
  FeatureDataset = 4,
  FeatureClass = 5,
  Topology = 8,
  Table = 10,
  RelationshipClass = 11,
  NetworkDataset = 19,
  UtilityNetwork = 33,
  ParcelFabric = 38,
  TraceNetwork = 43,
};

enum class FeatureType : int32_t { Simple = 1, Annotation = 11, Dimension = 13, OrientedImagery = 16 };

enum class Cardinality : int32_t { OneToOne = 1, OneToMany = 2, ManyToMany = 3 };

// A side of a relationship.
enum class Role : int32_t { Origin = 2, Destination = 3 };

// The last two mark that visual review is on, of named rows and of places.
enum class RuleKind : int32_t { Calculation = 0, Constraint = 1, Validation = 2, RowReview = 11, PlaceReview = 12 };

// Which history a class has.
enum class Registration : int32_t { NotVersioned, Versioned, VersionedWithArchiving, ArchivingOnly, BranchVersioned };

// Object ids, each once, walked ascending. Negative ids are not taken.
class IdSet {
 public:
  IdSet() = default;
  IdSet(std::initializer_list<int64_t> ids) { AddAll({ids.begin(), ids.size()}); }

  void Add(int64_t id);
  void AddAll(std::span<const int64_t> ids);
  void AddAll(const IdSet& other) {
    if (&other != this) AddAll(other.Items());
  }

  bool Contains(int64_t id) const;
  bool IsEmpty() const { return m_ids.empty(); }
  int64_t Count() const { return static_cast<int64_t>(Items().size()); }
  // Good until the next change.
  std::span<const int64_t> Items() const;
  auto begin() const { return Items().begin(); }
  auto end() const { return Items().end(); }

  bool operator==(const IdSet& other) const;

 private:
  // Ids that come out of order wait behind the ordered ones until somebody reads.
  mutable std::vector<int64_t> m_ids;
  mutable size_t m_ordered = 0;
};

// Branch 0 is the default version; moment -1 is the present.
struct RowState {
  int64_t branch = 0;
  Moment moment = -1;

  bool IsPast() const { return moment > 0; }
  friend auto operator<=>(const RowState&, const RowState&) = default;
};

// Shapes and blobs are compared by content.
HRESULT SameValue(const Variant& a, const Variant& b, bool* same);

// What a replica takes beside plain classes.
class SyncDataOptions {
 public:
  enum Bit : uint64_t {
    Annotations = 1,
    Dimensions = 2,
    ContingentValues = 4,
    AttributeRules = 8,
    UtilityNetworkSubset = 16,
    Default = 32,
    UtilityNetworkSystemTables = 128,
    UtilityNetwork = 1024,
    ParcelFabricAndTopology = 2048,
    SharedTemplates = 16384,
  };

  constexpr SyncDataOptions(uint64_t bits = 0) : m_bits(bits | Default) {}

  constexpr uint64_t Bits() const { return m_bits; }
  constexpr bool Has(uint64_t bit) const { return (m_bits & bit) == bit; }
  bool Allows(FeatureType type) const;
  // The words of its bits, with commas between them.
  String ToText() const;

  friend bool operator==(const SyncDataOptions&, const SyncDataOptions&) = default;

 private:
  uint64_t m_bits;
};

}  // namespace kelvo
