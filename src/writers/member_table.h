#pragma once

#include <functional>
#include <span>

#include "com/work.h"
#include "layer/graphic_feature_layer.h"
#include "writers/layer_description.h"

// The means to write a description as a table: a row for each member, with its condition and its source.
namespace orvane {

// The layer that is being described.
struct Described {
  const GraphicOrvane& service;
  const GraphicFeatureLayer& layer;
  TableInfoPtr table;
  // The map service's description of it; never null.
  ComPtr<IJSONObject> map;
  const DescriptionOptions& options;

  // So that a question to the layer alone can stand in a row as it is.
  operator const GraphicFeatureLayer&() const { return layer; }
};

struct MemberRow {
  using Condition = std::function<bool(const Described&)>;
  using Source = Work<void(const Described&, std::string_view key, IJSONObject* json)>;

  std::string_view key;
  Condition condition;
  Source source;
};

void WriteMembers(std::span<const MemberRow> rows, const Described& described, IJSONObject* json);

namespace members {

inline bool Always(const Described&) { return true; }
MemberRow::Condition Both(MemberRow::Condition first, MemberRow::Condition second);

// A constant, or what a function says of the layer.
template <class T>
MemberRow::Source Is(T value) {
  return [value](const Described& described, std::string_view key, IJSONObject* json) {
    if constexpr (std::is_invocable_v<T, const Described&>) {
      json->Put(key, value(described));
    } else {
      json->Put(key, value);
    }
  };
}

// The map's member of the same name. Where the map has none: nothing and false, or `otherwise`.
bool FromMap(const Described& described, std::string_view key, IJSONObject* json);
MemberRow::Source FromMapOr(Variant otherwise);

MemberRow::Source ArrayOf(void (*fill)(const Described&, IJSONArray*));
MemberRow::Source ObjectOf(void (*fill)(const Described&, IJSONObject*));
MemberRow::Source ObjectOf(std::vector<MemberRow> rows);
MemberRow::Source Texts(std::vector<std::string_view> texts);
// A function that the description of the service uses too, and that knows the key itself.
MemberRow::Source AddedBy(void (*add)(IJSONObject*));

}  // namespace members

}  // namespace orvane
