/*
 * Passes the given bytes to ReplicaService as a file of format "sqlite".
 */
#include "replica_service.h"

void kelvo::Feed(std::string_view bytes) { ReplicaService::Get().SendFile(bytes, "sqlite"); }
