#include <dlfcn.h>

#include <algorithm>
#include <csignal>
#include <fstream>

#include "base/deadline.h"
#include "base/process.h"
#include "base/text.h"
#include "com/error_info.h"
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

  HRESULT Run(std::span<const String> formats) {
    RETURN_IF_FAILED(FindMain());
    std::vector<String> command = {ConverterPath(), m_request, m_answer};
    for (const String& format : formats) RETURN_IF_FAILED(AddTarget(format, &command));
    RETURN_IF_FAILED(WriteRequest());
    RETURN_IF_FAILED(RunConverter(command));
    return ReadAnswer();
  }

 private:
  HRESULT Blame(std::string_view text) {
    m_result.errors = ErrorList(FirstChars(text, kLongestError));
    return Refuse(E_FAIL, FirstChars(text, kLongestError));
  }

  HRESULT FindMain() {
    if (std::ranges::count_if(m_input, &Asset::IsMain) != 1) return Blame("A 3D object needs exactly one model file.");
    m_main = &*std::ranges::find_if(m_input, &Asset::IsMain);
    m_result.referenceFormat = m_main->type;
    const ModelFormat* own = FindFormat(m_main->type);
    return own && !own->exporter.empty() ? S_OK : Blame(Format("The format %s cannot be read.", m_main->type));
  }

  HRESULT AddTarget(const String& type, std::vector<String>* command) {
    const ModelFormat* format = FindFormat(type);
    if (!format || format->exporter.empty()) return Blame(Format("The format %s cannot be written.", type));
    if (format->type == m_main->type) return S_OK;
    command->emplace_back(format->exporter);
    command->push_back(SafeFileName(PathOf(m_main->name).stem().native()) + String(format->extension));
    return S_OK;
  }

  HRESULT WriteRequest() {
    size_t size = 0;
    for (const Asset& asset : m_input) size += asset.data->size();
    if (size > kLargestInput) return Blame("The files of the model have more than 1 GB.");
    std::ofstream request(m_request, std::ios::binary);
    WriteEntry(request, {m_main->name, *m_main->data});
    for (const Asset& asset : m_input) {
      if (&asset != m_main) WriteEntry(request, {asset.name, *asset.data});
    }
    request.close();
    return request ? S_OK : Refuse(E_UNEXPECTED, "The model cannot be written to the temporary folder.");
  }

  HRESULT RunConverter(std::span<const String> command) {
    Process converter;
    RETURN_IF_FAILED(StartProcess(command, &converter));
    const int64_t end = MonotonicMilliseconds() + kMostSeconds * 1000;
    int32_t exitCode = 0;
    HRESULT ended;
    while ((ended = converter.Wait(kPollMilliseconds, &exitCode)) == S_FALSE) {
      if (!IsPastDeadline() && MonotonicMilliseconds() < end) continue;
      RETURN_IF_FAILED(converter.Signal(SIGKILL));
      RETURN_IF_FAILED(converter.Wait(-1));
      RETURN_IF_FAILED(CheckDeadline());
      return Blame("The model takes too long to convert.");
    }
    RETURN_IF_FAILED(ended);
    if (exitCode > kSignalledExit) {
      return Blame(Format("The model has ended its converter with signal %d.", exitCode - kSignalledExit));
    }
    return exitCode == 0 ? S_OK : Refuse(E_UNEXPECTED, Format("kelvo-models has ended with code %d.", exitCode));
  }

  // The model may have taken the converter over, so the answer is trusted no more than the model.
  HRESULT ReadAnswer() {
    String answer;
    RETURN_IF_FAILED(ReadWholeFile(m_answer, &answer));
    const std::vector<BundleEntry> entries = ReadEntries(answer).value_or(std::vector<BundleEntry>());
    if (!entries.empty() && entries.back().name == kErrorEntry) return Blame(entries.back().bytes);
    double box[2][3];
    if (entries.empty() || entries[0].name != kBoundsEntry || entries[0].bytes.size() != sizeof box) {
      return Blame("The converter has given no answer.");
    }
    std::memcpy(box, entries[0].bytes.data(), sizeof box);
    // In a model y is up, and z points south.
    const auto& [low, high] = box;
    m_result.bounds = {{low[0], -high[2], low[1]}, {high[0], -low[2], high[1]}};
    m_result.outputs = m_input;
    for (const BundleEntry& file : std::span(entries).subspan(1)) {
      m_result.outputs.emplace_back(MakeAsset(SafeFileName(file.name), String(file.bytes))).isGenerated = true;
    }
    return S_OK;
  }

  const AssetList& m_input;
  ConvertedObject& m_result;
  const Asset* m_main = nullptr;
  const TempFolder m_folder;
  const path m_request = m_folder.Path() / "0", m_answer = m_folder.Path() / "1";
};

}  // namespace

HRESULT ConvertObject(const AssetList& input, std::span<const String> formats, ConvertedObject* result) {
  *result = {};
  return Guarded([&] { return Conversion(input, result).Run(formats); });
}

ComPtr<IJSONArray> ErrorList(std::string_view text) {
  const ComPtr<IJSONObject> error = MakeJSONObject();
  error->Put(c_error, text);
  ComPtr<IJSONArray> list = MakeJSONArray();
  list->Put(error);
  return list;
}

}  // namespace kelvo
