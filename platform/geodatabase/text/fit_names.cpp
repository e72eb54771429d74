/*
 * Finds names that a target workspace or a list of fields can take. WordOf turns a wanted name
 * into a word of letters, digits and underscores, and Claim makes it unique against a set that
 * ignores case. For a table the set is filled from the target's present names; for fields it grows
 * along the list. Nothing is reserved in the target, so a table name is free only as of the call.
 */
#include "geodatabase/fit_names.h"

#include <set>

#include "base/text.h"
#include "base/text_limits.h"
#include "geodatabase/dataset.h"
#include "geodatabase/schema/schema_change.h"
#include "geodatabase/text/text_workspace.h"
#include "geodatabase/text_files.h"
#include "geodatabase/workspace.h"

namespace kelvo {
namespace {

// At four bytes each, with a number and an extension, still the name of a file.
constexpr size_t kMostCharacters = 56;

using Names = std::set<String, NoCaseLess>;

bool IsDigit(char letter) { return letter >= '0' && letter <= '9'; }

// Setting bit 0x20 folds ASCII capitals to small letters. Bytes from 0x80 up pass, so the UTF-8
// sequences of other letters stay whole.
bool IsWordByte(char letter) {
  const char lower = letter | 0x20;
  return IsDigit(letter) || (lower >= 'a' && lower <= 'z') || (letter & 0x80);
}

// The prefix goes before an empty word or a leading digit: "2020 roads" with "T_" gives
// "T_2020_roads".
String WordOf(std::string_view name, std::string_view prefix) {
  String word(name);
  for (char& letter : word) {
    if (!IsWordByte(letter)) letter = '_';
  }
  return word.empty() || IsDigit(word[0]) ? String(prefix) + word : word;
}

// The number takes its place within mostBytes: with a limit of 10 and "POPULATION" taken,
// "POPULATI_1" is tried next. The name returned is already in the set.
String Claim(const String& word, Names* taken, size_t mostBytes = String::npos) {
  String name(FirstBytes(word, mostBytes));
  for (int number = 1; !taken->insert(name).second; ++number) {
    const String suffix = Format("_%d", number);
    name = String(FirstBytes(word, mostBytes - suffix.size())) + suffix;
  }
  return name;
}

HRESULT ListDatasets(IWorkspace* workspace, Names* names) {
  std::vector<ComPtr<IDataset>> datasets;
  RETURN_IF_FAILED(workspace->GetDatasets(DatasetType::AnyDataset, &datasets));
  for (const ComPtr<IDataset>& dataset : datasets) {
    names->insert(dataset->Name());
    std::vector<ComPtr<IDataset>> members;
    if (const auto group = query<IFeatureDataset>(dataset)) RETURN_IF_FAILED(group->GetMembers(&members));
    for (const ComPtr<IDataset>& member : members) names->insert(member->Name());
  }
  return S_OK;
}

// By their files, since opening a table reads all of it.
HRESULT ListTextTables(IWorkspace* workspace, Names* names) {
  String folder;
  std::vector<path> files;
  RETURN_IF_FAILED(workspace->GetPath(&folder));
  RETURN_IF_FAILED(ListTextFiles(folder, &files));
  for (const path& file : files) names->insert(file.stem());
  return S_OK;
}

}  // namespace

HRESULT FitTableName(IWorkspace* target, std::string_view name, String* fit) {
  if (!target || !fit) return E_POINTER;
  const bool isText = target->Factory() == kTextFolderFactory;
  Names taken;
  RETURN_IF_FAILED(isText ? ListTextTables(target, &taken) : ListDatasets(target, &taken));
  String word = WordOf(FirstChars(name, isText ? kMostCharacters : name.size()), "T_");
  if (!isText && !schema::IsValidName(word)) word.insert(0, "T_");
  *fit = Claim(word, &taken);
  return S_OK;
}

// Valid names claim first and repaired ones after, so no good name yields to a repaired one: of "a
// b" and "a_b" the second stays and the first becomes "a_b_1".
void FitFieldNames(size_t mostBytes, Fields* fields) {
  Names taken;
  std::vector<Field*> misfits;
  for (Field& field : *fields) {
    const bool isValid = field.name.size() <= mostBytes && WordOf(field.name, "F_") == field.name;
    if (!isValid || !taken.insert(field.name).second) misfits.push_back(&field);
  }
  for (Field* field : misfits) field->name = Claim(WordOf(field->name, "F_"), &taken, mostBytes);
}

}  // namespace kelvo
