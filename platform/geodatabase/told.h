#pragma once

#include <map>
#include <string_view>

#include "com/date.h"
#include "com/hresult.h"

// A client that is no replica keeps the moment that it was told, and asks later what has changed since. A file that was
// put back from a backup does not know the latest of these moments. To notice that, each server notes what it has told
// of a file both in the file and outside of it, under a name that it has made up for that.
namespace kelvo {

class ITable;
class IWorkspace;

// By the names of the servers.
std::map<String, Moment> GetToldMoments(IWorkspace* workspace);
// IWorkspace::GetMoment, noted in the file. False where it is not: somebody else writes, or the file is read only.
bool TellMoment(IWorkspace* workspace, std::string_view server, Moment* moment);
// For a file that does not know what the server has told of it, or has never met the server. Since what it knows there
// is a gap: nobody can say what clients know of that time. It counts as an edit of every class. False: there is nothing
// to note, or no place.
bool NoteGap(IWorkspace* workspace, std::string_view server, Moment told);
bool IsInGap(IWorkspace* workspace, Moment moment);

// What a service shows of its layers, by their ids: the number of the table, and the condition.
using ShownLayers = std::map<int32_t, String>;
// Since when it has shown that, as far as the file knows. Who was told an earlier generation knows other rows.
std::map<int32_t, Moment> FindShown(IWorkspace* workspace, std::string_view service, const ShownLayers& shown);
// Has the file know it. `before` counts for layers of which it knows nothing yet, and has the names of the tables.
// True: the service has come to show other rows, which counts as an edit.
bool NoteShown(IWorkspace* workspace, std::string_view service, const ShownLayers& shown, const ShownLayers& before);

// Whether the past of the table's version has changed later, by an undo or an edit that continued an earlier one: who
// was told that moment knows other rows.
bool IsRewritten(ITable* table, Moment moment);

}  // namespace kelvo
