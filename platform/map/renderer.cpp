/*
 * Translates the drawing of a layer between its structures and two outside forms: member tables
 * for XML, and JSON put together by hand. Reading runs from ReadRenderer through its classes to
 * ReadSymbol and ReadColor, which report faulty entries through the reader. Writing runs from
 * WriteJSON through ClassJSON to WriteSymbol and leaves out parts of a symbol that are unset.
 * DefaultSymbol stands apart and picks from a fixed palette.
 */
#include "map/renderer.h"

#include "json/code_table.h"
#include "json/entry_reader.h"
#include "json/vocabulary.h"
#include "xml/members.h"

namespace kelvo {
namespace {

// The numbers must follow the order of Renderer::Kind, since reading and writing both cast between
// the two.
constexpr CodeText kKinds[] = {{0, "single"}, {1, "uniqueValues"}, {2, "classBreaks"}};

constexpr ValueMember kSymbolMembers[] = {
    MemberOf<&Symbol::color>("Color"),
    MemberOf<&Symbol::outline>("Outline"),
    MemberOf<&Symbol::width>("Width"),
    MemberOf<&Symbol::size>("Size"),
};
constexpr ValueMember kClassMembers[] = {
    MemberOf<&RendererClass::value>("Value"),     MemberOf<&RendererClass::label>("Label"),
    MemberOf<&RendererClass::heading>("Heading"), MemberOf<&RendererClass::from>("From"),
    MemberOf<&RendererClass::to>("To"),           MemberOf<&RendererClass::symbol>("Symbol"),
};
constexpr ValueMember kRendererMembers[] = {
    MemberOf<&Renderer::kind>("Kind"),           MemberOf<&Renderer::fields>("Fields").Of("String"),
    MemberOf<&Renderer::delimiter>("Delimiter"), MemberOf<&Renderer::classes>("Classes").Of("RendererClass"),
    MemberOf<&Renderer::symbol>("Symbol"),
};

void ReadColor(EntryReader& entry, std::string_view key, String* color) {
  if (!entry.Read(key, color)) return;
  // The length is tested first, so front() is not called on an empty text. "#3b7ea1" has 7
  // characters, and two more digits make 9; the search for other characters starts at 1 to pass
  // over the '#'.
  const bool isColor = (color->size() == 7 || color->size() == 9) && color->front() == '#' &&
                       color->find_first_not_of("0123456789abcdefABCDEF", 1) == String::npos;
  if (!isColor) entry.Reject(key, "must be #rrggbb or #rrggbbaa");
}

Symbol ReadSymbol(EntryReader& owner) {
  Symbol symbol;
  owner.ReadObject("symbol", [&](EntryReader& entry) {
    ReadColor(entry, "color", &symbol.color);
    ReadColor(entry, "outline", &symbol.outline);
    entry.Read("width", &symbol.width);
    entry.Read("size", &symbol.size);
  });
  return symbol;
}

// Zero and empty count as unset, which matches the defaults of Symbol, so a value left out here
// reads back the same. A symbol with nothing set adds no "symbol" key to its owner.
void WriteSymbol(const Symbol& symbol, IJSONObject* owner) {
  const ComPtr<IJSONObject> json = MakeJSONObject();
  if (!symbol.color.empty()) json->Put("color", symbol.color);
  if (!symbol.outline.empty()) json->Put("outline", symbol.outline);
  if (symbol.width != 0) json->Put("width", symbol.width);
  if (symbol.size != 0) json->Put(c_size, symbol.size);
  if (json->Count() > 0) owner->Put("symbol", json);
}

ComPtr<IJSONObject> ClassJSON(const RendererClass& drawn, Renderer::Kind kind) {
  ComPtr<IJSONObject> json = MakeJSONObject();
  if (kind == Renderer::Kind::ClassBreaks) {
    json->Put("from", drawn.from);
    json->Put("to", drawn.to);
  } else {
    json->Put("value", drawn.value);
  }
  json->Put("label", drawn.label);
  if (!drawn.heading.empty()) json->Put("heading", drawn.heading);
  WriteSymbol(drawn.symbol, json);
  return json;
}

}  // namespace

const ValueType ValueTraits<Symbol>::kType = {kNullGuid, "Symbol", kSymbolMembers};
const ValueType ValueTraits<RendererClass>::kType = {kNullGuid, "RendererClass", kClassMembers};
const ValueType ValueTraits<Renderer>::kType = {kClass, "FeatureLayerDrawingDescription", kRendererMembers};

void Renderer::WriteJSON(IJSONObject* json) const {
  json->Put(c_type, TextOf(kKinds, static_cast<int32_t>(kind)));
  // A single renderer writes neither fields nor classes, even if it holds some; its one symbol
  // follows below for every kind.
  if (kind != Kind::Single) {
    const ComPtr<IJSONArray> names = MakeJSONArray(), list = MakeJSONArray();
    for (const String& field : fields) names->Put(field);
    for (const RendererClass& drawn : classes) list->Put(ClassJSON(drawn, kind));
    json->Put("fields", names);
    if (kind == Kind::UniqueValues) json->Put("delimiter", delimiter);
    json->Put("classes", list);
  }
  WriteSymbol(symbol, json);
}

Renderer ReadRenderer(EntryReader& entry) {
  Renderer renderer;
  if (String type; entry.Read("type", &type)) {
    const std::optional<int32_t> kind = CodeOfNoCase(kKinds, type);
    if (!kind) entry.Reject("type", "must be single, uniqueValues or classBreaks");
    renderer.kind = static_cast<Renderer::Kind>(*kind);
  }
  entry.Read("fields", &renderer.fields);
  // Needs the kind from above: "uniqueValues" without fields is rejected, while "single" may leave
  // them out.
  if (renderer.kind != Renderer::Kind::Single && renderer.fields.empty()) entry.Reject("fields", "must name a field");
  entry.Read("delimiter", &renderer.delimiter);
  entry.ReadEach("classes", [&](EntryReader& element) {
    // The reference holds only until the next element is added, as the vector may then move its
    // classes.
    RendererClass& drawn = renderer.classes.emplace_back();
    element.Read("value", &drawn.value);
    // The value has to be read before the label, which falls back to it.
    if (!element.Read("label", &drawn.label)) drawn.label = drawn.value;
    element.Read("heading", &drawn.heading);
    element.Read("from", &drawn.from);
    element.Read("to", &drawn.to);
    drawn.symbol = ReadSymbol(element);
  });
  renderer.symbol = ReadSymbol(entry);
  return renderer;
}

Symbol DefaultSymbol(size_t place) {
  constexpr const char* kColors[] = {"#3b7ea1", "#d9822b", "#4f9d69", "#c2504f", "#8669b0",
                                     "#9a7250", "#d07fb0", "#6c757d", "#a8a93a", "#3fa9b5"};
  // The palette repeats after ten places: place 12 gives index 2, "#4f9d69". Every colour gets the
  // same outline, width 1 and size 6.
  return {kColors[place % std::size(kColors)], "#404040", 1, 6};
}

}  // namespace kelvo
