#pragma once

// Other programs write the file past us. What follows from that is done by one thread of the server: a query that wrote
// would be in their way, and wait for its own answer.
namespace kelvo {

class IWorkspace;
struct WorkWatch;

// To be called several times a second. Once nobody has written the file for a second, does what follows from the edits
// of other programs, and makes a table that they have written anew the former one again. Units of work follow edits at
// once, and leave such tables to this. Failures of that are only logged; E_DATABASE once the file is gone or replaced.
void FollowOthers(IWorkspace* workspace, WorkWatch* watch = nullptr);

// E_DATA_LOCKED while another program makes any table anew: it may have taken that away, and what shows it with it.
void CheckAllIsWhole(IWorkspace* workspace);
// Whether one does so by now in a file that this thread has open.
bool SeesTablesInMaking();

}  // namespace kelvo
