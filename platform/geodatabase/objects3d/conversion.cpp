#include <dlfcn.h>

#include <algorithm>
#include <csignal>
#include <fstream>

#include "base/deadline.h"
#include "base/process.h"
#include "base/text.h"
#include "geodatabase/objects3d.h"
#include "geodatabase/objects3d/bundle.h"
#include "geodatabase/objects3d/formats.h"
#include "json/vocabulary.h"

namespace kelvo {

using namespace models;
using namespace objects3d;

namespace {

constexpr int64_t kPollMilliseconds = 50;
constexpr int32_t kSignalledExit = 128;
// The reader quotes the model in its complaints.
constexpr size_t kLongestError = 300;
// Half the memory of the converter, which holds the files and what it reads in them.
constexpr size_t kLargestInput = 1 << 30;

path ConverterPath() {
  Dl_info library{};
  dladdr(reinterpret_cast<void*>(&ConverterPath), &library);
  return path(library.dli_fname ? library.dli_fname : "").parent_path() / "kelvo-models";
}

class Conversion {
 public:
  Conversion(const AssetList& input, ConvertedObject* result) : m_input(input), m_result(*result) {}

  void Run(std::span<const String> formats) {
    FindMain();
    std::vector<String> command = {ConverterPath(), m_request, m_answer};
    for (const String& format : formats) AddTarget(format, &command);
    WriteRequest();
    RunConverter(command);
    ReadAnswer();
  }

 private:
  [[noreturn]] void Blame(std::string_view text) {
    m_result.errors = ErrorList(FirstChars(text, kLongestError));
    Fail(E_FAIL, FirstChars(text, kLongestError));
  }

  void FindMain() {
    if (std::ranges::count_if(m_input, &Asset::IsMain) != 1) Blame("A 3D object needs exactly one model file.");
    m_main = &*std::ranges::find_if(m_input, &Asset::IsMain);
    m_result.referenceFormat = m_main->type;
    const ModelFormat* own = FindFormat(m_main->type);
    if (!own || own->exporter.empty()) Blame(Format("The format %s cannot be read.", m_main->type));
  }

  void AddTarget(const String& type, std::vector<String>* command) {
    const ModelFormat* format = FindFormat(type);
    if (!format || format->exporter.empty()) Blame(Format("The format %s cannot be written.", type));
    if (format->type == m_main->type) return;
    command->emplace_back(format->exporter);
    command->push_back(SafeFileName(PathOf(m_main->name).stem().native()) + String(format->extension));
  }

  void WriteRequest() {
    size_t size = 0;
    for (const Asset& asset : m_input) size += asset.data->size();
    if (size > kLargestInput) Blame("The files of the model have more than 1 GB.");
    std::ofstream request(m_request, std::ios::binary);
    WriteEntry(request, {m_main->name, *m_main->data});
    for (const Asset& asset : m_input) {
      if (&asset != m_main) WriteEntry(request, {asset.name, *asset.data});
    }
    request.close();
    if (!request) Fail(E_UNEXPECTED, "The model cannot be written to the temporary folder.");
  }

  void RunConverter(std::span<const String> command) {
    Process converter = StartProcess(command);
    const int64_t end = MonotonicMilliseconds() + kMostSeconds * 1000;
    std::optional<int32_t> exitCode;
    while (!(exitCode = converter.Wait(kPollMilliseconds))) {
      if (!IsPastDeadline() && MonotonicMilliseconds() < end) continue;
      converter.Signal(SIGKILL);
      converter.Wait(-1);
      CheckDeadline();
      Blame("The model takes too long to convert.");
    }
    if (*exitCode > kSignalledExit) {
      Blame(Format("The model has ended its converter with signal %d.", *exitCode - kSignalledExit));
    }
    if (*exitCode != 0) Fail(E_UNEXPECTED, Format("kelvo-models has ended with code %d.", *exitCode));
  }

  // The model may have taken the converter over, so the answer is trusted no more than the model.
  void ReadAnswer() {
    const String answer = ReadWholeFile(m_answer);
    const std::vector<BundleEntry> entries = ReadEntries(answer).value_or(std::vector<BundleEntry>());
    if (!entries.empty() && entries.back().name == kErrorEntry) Blame(entries.back().bytes);
    double box[2][3];
    if (entries.empty() || entries[0].name != kBoundsEntry || entries[0].bytes.size() != sizeof box) {
      Blame("The converter has given no answer.");
    }
    std::memcpy(box, entries[0].bytes.data(), sizeof box);
    // In a model y is up, and z points south.
    const auto& [low, high] = box;
    m_result.bounds = {{low[0], -high[2], low[1]}, {high[0], -low[2], high[1]}};
    m_result.outputs = m_input;
    for (const BundleEntry& file : std::span(entries).subspan(1)) {
      m_result.outputs.emplace_back(MakeAsset(SafeFileName(file.name), String(file.bytes))).isGenerated = true;
    }
  }

  const AssetList& m_input;
  ConvertedObject& m_result;
  const Asset* m_main = nullptr;
  const TempFolder m_folder;
  const path m_request = m_folder.Path() / "0", m_answer = m_folder.Path() / "1";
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
