#pragma once

#include <vector>

#include "xml/value_object.h"

// How clients are to draw a layer.
namespace kelvo {

class EntryReader;
class IJSONObject;

// Colours are #rrggbb or #rrggbbaa.
struct Symbol {
  String color, outline;
  double width = 0, size = 0;
};

// The value of a class that stands for null.
inline constexpr char kNullClassValue[] = "<Null>";

struct RendererClass {
  // Over several fields, joined with the renderer's delimiter.
  String value;
  String label, heading;
  double from = 0, to = 0;
  Symbol symbol;
};

// How a layer is drawn. Definitions, descriptions and generated renderers share one JSON form.
struct Renderer {
  enum class Kind { Single, UniqueValues, ClassBreaks };

  void WriteJSON(IJSONObject* json) const;

  Kind kind = Kind::Single;
  std::vector<String> fields;
  String delimiter = ",";
  std::vector<RendererClass> classes;
  // For whatever no class takes.
  Symbol symbol;
};

// From its entry in the document of a map.
Renderer ReadRenderer(EntryReader& entry);

// The symbol of the layer or class at that place among its like, for maps that name none.
Symbol DefaultSymbol(size_t place);

template <>
struct ValueTraits<Symbol> {
  static const ValueType kType;
};
template <>
struct ValueTraits<RendererClass> {
  static const ValueType kType;
};
template <>
struct ValueTraits<Renderer> {
  static constexpr Guid kIids[] = {"558E4224-D1E8-43BA-8057-02317E7F8A5E"_guid};
  static constexpr Guid kClass = "7E0B6C31-52D8-4F47-A1C9-6B3E94D07F25"_guid;
  static const ValueType kType;
};
using ILayerDrawing = IValueObject<Renderer>;

}  // namespace kelvo
