/*
 * Makes names fit for files and their columns. WordOf replaces unfit bytes and puts a prefix
 * before a leading digit; Claim cuts a name to length and numbers it until it is free. Names are
 * held to be equal regardless of case.
 */
#include "geodatabase/fit_names.h"

#include <set>

#include "base/text.h"
#include "base/text_limits.h"

namespace kelvo {
namespace {

// At four bytes each, with a layer id and an extension, still the name of a file.
constexpr size_t kMostCharacters = 56;

using Names = std::set<String, NoCaseLess>;

bool IsDigit(char letter) { return letter >= '0' && letter <= '9'; }

// Setting bit 0x20 folds ASCII capitals to small letters. Bytes with the high bit pass, which
// keeps UTF-8 letters whole.
bool IsWordByte(char letter) {
  const char lower = letter | 0x20;
  return IsDigit(letter) || (lower >= 'a' && lower <= 'z') || (letter & 0x80);
}

// With the prefix "T_", "2nd road" becomes "T_2nd_road", and an empty name becomes the prefix
// alone.
String WordOf(std::string_view name, std::string_view prefix) {
  String word(name);
  for (char& letter : word) {
    if (!IsWordByte(letter)) letter = '_';
  }
  return word.empty() || IsDigit(word[0]) ? String(prefix) + word : word;
}

// The suffix counts toward the limit: at 10 bytes, a taken "POPULATION" becomes "POPULATI_1".
String Claim(const String& word, Names* taken, size_t mostBytes) {
  String name(FirstBytes(word, mostBytes));
  for (int number = 1; !taken->insert(name).second; ++number) {
    const String suffix = Format("_%d", number);
    name = String(FirstBytes(word, mostBytes - suffix.size())) + suffix;
  }
  return name;
}

}  // namespace

String FitFileName(std::string_view name) { return WordOf(FirstChars(name, kMostCharacters), "T_"); }

void FitFieldNames(size_t mostBytes, Fields* fields) {
  Names taken;
  std::vector<Field*> misfits;
  for (Field& field : *fields) {
    const bool isValid = field.name.size() <= mostBytes && WordOf(field.name, "F_") == field.name;
    if (!isValid || !taken.insert(field.name).second) misfits.push_back(&field);
  }
  // Renaming waits until all valid names are claimed, or a misfit could take the name of a later
  // field that was right already.
  for (Field* field : misfits) field->name = Claim(WordOf(field->name, "F_"), &taken, mostBytes);
}

}  // namespace kelvo
