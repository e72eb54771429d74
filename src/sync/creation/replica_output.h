#pragma once

// What the client gets of a new replica or extract: the geodatabase with the service's descriptions in it, or its rows
// as a JSON document. Both are completed while the platform still has the file open, so that nothing is registered for
// an output that cannot be made.

#include "sync/creation/replica_request.h"
#include "sync/result_files.h"
#include "sync/row_documents.h"

namespace orvane {

class ReplicaOutput {
 public:
  // Both must outlive it.
  ReplicaOutput(const ReplicaRequest& request, ResultFiles& files) : m_request(request), m_files(files) {}

  // For ReplicaSteps::complete. It answers its failures, and throws none.
  HRESULT Complete(IWorkspace* file, const Replica& replica);
  // After the copy: the file that is to be delivered, which for a folder geodatabase is its zip. Empty for a document
  // that goes into the answer.
  path FindFile(const GeoData& copy) const;
  // With the address of that file, or with the document where `url` is empty.
  void Answer(std::string_view url, std::span<const String> warnings = {});

 private:
  const ReplicaRequest& m_request;
  ResultFiles& m_files;
  // As the file has it.
  Replica m_replica;
  ResultDocument m_document;
};

}  // namespace orvane
