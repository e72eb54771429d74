#pragma once

#include <map>

#include "com/date.h"
#include "com/hresult.h"

// Clients that ask what has changed are told generations to go on from. The state folder remembers them too: a data
// file that knows less was put back from a backup, and must never answer "no changes" to such a client.
namespace kelvo {

class IWorkspace;

// IWorkspace::GetMoment, for an answer from which its client goes on.
Moment TellGeneration(IWorkspace* workspace);
// For an answer that tells an earlier one. Writes nothing when a later one is noted already.
void NoteToldGeneration(IWorkspace* workspace, Moment generation);
// Sees to it that a file which was put back says so. The others do it too.
void NoticeBackup(IWorkspace* workspace);
// Since when the present service has shown of each layer what it shows now, see ShownLayers: who was told an earlier
// generation must query that layer anew. To be asked before any generation is told, since that is how it is noticed.
std::map<int32_t, Moment> NoteShownRows(IWorkspace* workspace, const std::map<int32_t, String>& shown);

}  // namespace kelvo
