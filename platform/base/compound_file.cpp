/*
 * Keeps the streams of a compound file in memory and uses libgsf to turn the file into them and
 * back. Open parses the whole file into the map, CreateStream and OpenStream work on the map
 * alone, and Commit builds a new container in memory and writes it in one go. Commit writes to the
 * path that Create or Open has set, so one of these must come first.
 */
#include "base/compound_file.h"

#include <gsf/gsf.h>

#include <memory>
#include <mutex>

#include "base/text.h"

namespace kelvo {
namespace {

// Gives up one reference at the end of the scope. A null pointer is left alone, so a constructor
// of the library that fails needs no cleaning up.
template <class T>
using Owned = std::unique_ptr<T, decltype([](T* object) { g_object_unref(object); })>;

// The library registers its types at their first use, without a lock of its own.
std::mutex g_library;

const guint8* BytesOf(std::string_view text) { return reinterpret_cast<const guint8*>(text.data()); }

// `most` keeps a forged size from asking for more memory than the whole file has bytes.
bool ReadWhole(GsfInput* input, size_t most, String* bytes) {
  const gsf_off_t size = gsf_input_size(input);
  if (size < 0 || static_cast<size_t>(size) > most) return false;
  bytes->resize(static_cast<size_t>(size));
  // An empty stream is complete without a read, so a null result can mean failure alone.
  return size == 0 || gsf_input_read(input, bytes->size(), reinterpret_cast<guint8*>(bytes->data()));
}

bool WriteStream(GsfOutfile* storage, const String& name, std::string_view bytes) {
  const Owned<GsfOutput> stream(gsf_outfile_new_child(storage, name.c_str(), FALSE));
  return stream && (bytes.empty() || gsf_output_write(stream.get(), bytes.size(), BytesOf(bytes))) &&
         gsf_output_close(stream.get());
}

}  // namespace

void CompoundFile::Create(const path& file) {
  m_path = file;
  m_streams.clear();
}

void CompoundFile::Open(const path& file) {
  Create(file);
  // Read before the lock is taken, so other threads do not wait for the disk.
  const String content = ReadWholeFile(file);
  const auto refuse = [&] { Fail(E_FAIL, Format("%s is no compound file.", file.filename().native())); };

  const std::scoped_lock lock(g_library);
  // FALSE: the library neither copies nor frees the bytes. `content` is declared earlier and thus
  // outlives the input and the storage.
  const Owned<GsfInput> input(gsf_input_memory_new(BytesOf(content), std::ssize(content), FALSE));
  const Owned<GsfInfile> storage(gsf_infile_msole_new(input.get(), nullptr));
  if (!storage) refuse();
  for (int i = 0, count = gsf_infile_num_children(storage.get()); i < count; ++i) {
    const Owned<GsfInput> stream(gsf_infile_child_by_index(storage.get(), i));
    const char* name = gsf_infile_name_by_index(storage.get(), i);
    String bytes;
    if (!stream || !name || !ReadWhole(stream.get(), content.size(), &bytes)) refuse();
    m_streams[name] = CreateMemoryStream(std::move(bytes));
  }
}

ComPtr<IStream> CompoundFile::CreateStream(std::string_view name) {
  return m_streams[String(name)] = CreateMemoryStream();
}

ComPtr<IStream> CompoundFile::OpenStream(std::string_view name) {
  const auto found = m_streams.find(name);
  if (found == m_streams.end()) return nullptr;
  // The map hands out the stream itself, not a copy, so this also rewinds it for whoever holds it
  // already.
  ThrowIfFailed(found->second->Seek(0, SeekFrom::start));
  return found->second;
}

void CompoundFile::Commit() {
  const std::scoped_lock lock(g_library);
  const Owned<GsfOutput> memory(gsf_output_memory_new());
  const Owned<GsfOutfile> storage(gsf_outfile_msole_new(memory.get()));
  bool isWritten = true;
  // `&=` does not stop at the first failure; the result is looked at after the container is
  // closed.
  for (const auto& [name, stream] : m_streams) isWritten &= WriteStream(storage.get(), name, stream->Bytes());
  if (!gsf_output_close(GSF_OUTPUT(storage.get())) || !isWritten) Fail(E_FAIL);
  // The bytes belong to `memory`, which must live until they are written.
  const guint8* bytes = gsf_output_memory_get_bytes(GSF_OUTPUT_MEMORY(memory.get()));
  WriteWholeFile(m_path, {reinterpret_cast<const char*>(bytes), static_cast<size_t>(gsf_output_size(memory.get()))});
}

}  // namespace kelvo
