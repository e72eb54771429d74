#pragma once

// The kind of place in which services run.
namespace kelvo {

struct Deployment {
  // With either, clients cannot reach the output folder: result files go to the host's output store.
  bool hosted = false;
  bool managedObjectStore = false;
  bool federated = true;
  bool inServer = true;
  bool publishing = false;
};

}  // namespace kelvo
