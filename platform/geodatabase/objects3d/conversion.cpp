/*
 * Has a model converted by a confined process and gathers its files and its bounds. ConvertObject
 * runs a Conversion, which finds the main asset, turns the wanted formats into a command, sends
 * all files along and takes the answer apart. The main asset has to be found first, since the
 * later steps use its name and type. Faults of the model go through Blame and end up as `errors`
 * in the result, while other failures reach the caller as exceptions.
 */
#include <algorithm>

#include "base/confined_reader.h"
#include "base/files.h"
#include "base/text.h"
#include "geodatabase/objects3d.h"
#include "geodatabase/objects3d/formats.h"
#include "json/vocabulary.h"

namespace kelvo {

using namespace models;
using namespace objects3d;

namespace {

// An exit code above this stands for a signal: 139 is 128 + 11, so signal 11.
constexpr int32_t kSignalledExit = 128;
// The reader quotes the model in its complaints.
constexpr size_t kLongestError = 300;
// Half the memory of the converter, which holds the files and what it reads in them.
constexpr size_t kLargestInput = 1 << 30;

class Conversion {
 public:
  Conversion(const AssetList& input, ConvertedObject* result) : m_input(input), m_result(*result) {}

  void Run(std::span<const String> formats) {
    FindMain();
    std::vector<String> command;
    for (const String& format : formats) AddTarget(format, &command);
    // Runs even when the command is empty, because the bounds come from the converter too.
    ReadAnswer(RunConverter(command));
  }

 private:
  // The errors must be set before the throw, since ConvertObject swallows an exception only when
  // it finds them.
  [[noreturn]] void Blame(std::string_view text) {
    m_result.errors = ErrorList(FirstChars(text, kLongestError));
    Fail(E_FAIL, FirstChars(text, kLongestError));
  }

  void FindMain() {
    if (std::ranges::count_if(m_input, &Asset::IsMain) != 1) Blame("A 3D object needs exactly one model file.");
    m_main = &*std::ranges::find_if(m_input, &Asset::IsMain);
    m_result.referenceFormat = m_main->type;
    // An empty exporter marks a format that is only kept. So 3D_usdz is refused here as input and
    // in AddTarget as output.
    const ModelFormat* own = FindFormat(m_main->type);
    if (!own || own->exporter.empty()) Blame(Format("The format %s cannot be read.", m_main->type));
  }

  void AddTarget(const String& type, std::vector<String>* command) {
    const ModelFormat* format = FindFormat(type);
    if (!format || format->exporter.empty()) Blame(Format("The format %s cannot be written.", type));
    // The input is among the outputs anyway, so its own format needs no conversion.
    if (format->type == m_main->type) return;
    command->emplace_back(format->exporter);
    // The command is made of pairs of exporter and file name: house.obj wanted as 3D_glb adds
    // "glb2" and "house.glb".
    command->push_back(SafeFileName(PathOf(m_main->name).stem().native()) + String(format->extension));
  }

  String RunConverter(std::span<const String> command) {
    // The main file leads, whatever its place in the input.
    std::vector<BundleEntry> files = {{m_main->name, *m_main->data}};
    for (const Asset& asset : m_input) {
      if (&asset != m_main) files.push_back({asset.name, *asset.data});
    }
    size_t size = 0;
    for (const BundleEntry& file : files) size += file.bytes.size();
    if (size > kLargestInput) Blame("The files of the model have more than 1 GB.");
    auto [exitCode, answer] = ReadConfined(files, command, kModelLimits);
    // The order matters: a negative code is a timeout, one above 128 a signal, and both are laid
    // to the model. Any other code but 0 is a failure of the converter itself and is thrown
    // without `errors`.
    if (exitCode < 0) Blame("The model takes too long to convert.");
    if (exitCode > kSignalledExit) {
      Blame(Format("The model has ended its converter with signal %d.", exitCode - kSignalledExit));
    }
    if (exitCode != 0) Fail(E_UNEXPECTED, Format("kelvo-models has ended with code %d.", exitCode));
    return std::move(answer);
  }

  void ReadAnswer(const String& answer) {
    // An answer that cannot be read becomes an empty list and is then treated like none. A
    // complaint is looked for at the end and before the bounds are checked.
    const std::vector<BundleEntry> entries = ReadEntries(answer).value_or(std::vector<BundleEntry>());
    if (!entries.empty() && entries.back().name == kErrorEntry) Blame(entries.back().bytes);
    double box[2][3];
    if (entries.empty() || entries[0].name != kBoundsEntry || entries[0].bytes.size() != sizeof box) {
      Blame("The converter has given no answer.");
    }
    std::memcpy(box, entries[0].bytes.data(), sizeof box);
    // In a model y is up, and z points south.
    const auto& [low, high] = box;
    // North is -z, so the two ends change places: z from -2 to 5 becomes north from -5 to 2.
    m_result.bounds = {{low[0], -high[2], low[1]}, {high[0], -low[2], high[1]}};
    m_result.outputs = m_input;
    // Skips the bounds. The mark as generated is what later makes WriteObject store these files.
    for (const BundleEntry& file : std::span(entries).subspan(1)) {
      m_result.outputs.emplace_back(MakeAsset(SafeFileName(file.name), String(file.bytes))).isGenerated = true;
    }
  }

  const AssetList& m_input;
  ConvertedObject& m_result;
  const Asset* m_main = nullptr;
};

}  // namespace

ConvertedObject ConvertObject(const AssetList& input, std::span<const String> formats) {
  ConvertedObject object;
  try {
    Conversion(input, &object).Run(formats);
  } catch (const HResultError&) {
    if (!object.errors) throw;
  }
  return object;
}

ComPtr<IJSONArray> ErrorList(std::string_view text) {
  const ComPtr<IJSONObject> error = MakeJSONObject();
  error->Put(c_error, text);
  ComPtr<IJSONArray> list = MakeJSONArray();
  list->Put(error);
  return list;
}

}  // namespace kelvo
