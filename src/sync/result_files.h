#pragma once

// The files that a request hands out. They are made in a folder of the request's own and put where clients find them
// only when they are whole, so a request that fails leaves none.

#include <string_view>
#include <vector>

#include "geodatabase/sync.h"
#include "host/stores.h"
#include "request/work_folder.h"

namespace orvane {

class GraphicOrvane;

// Hosted, or with a managed object store: results then go to the host's output store.
bool IsCloudDeployment();
ComPtr<IStore> GetOutputStore(const GraphicOrvane& service);

class ResultFiles {
 public:
  // Throws HResultError when the folder cannot be made.
  explicit ResultFiles(GraphicOrvane& service);

  const path& Folder() const { return m_folder.Path(); }
  // A name in the folder that nobody can guess. The file is not made.
  path NewFile(std::string_view prefix, std::string_view extension) const;
  // Makes replicas and deltas in the folder; its LocalFile finds them there.
  GeoDataServer MakeGeoDataServer() const;

  // Where clients will find a file that is delivered under that key: "name" or "folder/name".
  String UrlOf(std::string_view key) const;
  // A new file that a document refers to by UrlOf its name. It is delivered with the document.
  path NewCompanion(std::string_view prefix, std::string_view extension);
  // Hands out the companions and then the file, under its own name unless there is a key, and gives its address. The
  // request is metered with its size.
  String Deliver(const path& file, std::string_view key = {});
  // For a document that goes out in the answer itself.
  void DeliverCompanions();

 private:
  void Publish(const path& file, const String& key);

  GraphicOrvane& m_service;
  WorkFolder m_folder;
  std::vector<path> m_companions;
};

}  // namespace orvane
