// Making and registering replicas and extracts. The exchange of changes is in synchronize.cpp.

#include <algorithm>

#include "base/caller.h"
#include "base/time.h"
#include "base/url_text.h"
#include "com/error_info.h"
#include "geodatabase/history/differences.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/replicas/client_file.h"
#include "geodatabase/replicas/copy.h"
#include "geodatabase/replicas/new_file.h"
#include "geodatabase/sync.h"
#include "geodatabase/versions.h"

namespace kelvo {

using namespace replicas;

namespace {

// Makes geodatabase files from a version and registers the replicas that go with them. A request
// becomes a Replica through NewReplica, a Scope resolves its datasets to classes, and NoteFields
// and SetGenerations complete the record. CreateReplica then fills a ReplicaFile and registers the
// record, Extract stops at the file, and RegisterReplica registers for a file that exists already.
// The moment taken in NewReplica is the generation from which later exchanges count, so it is read
// before rows are copied. HandOut and LocalFile translate between files and the addresses that
// clients see.
void NoteVersion(IWorkspace& version, Replica* replica) {
  const auto versioned = query<IVersion>(&version);
  if (!versioned) return;
  const VersionInfo info = versioned->GetInfo();
  replica->version = info.name;
  replica->versionId = GuidText(info.guid);
}

// Starts a record from the request and brings its datasets up to date with the catalogue. The
// owner is the user in the description, or the caller if that is empty, and uploadOnly overrides
// the direction described. Fields and the generations of the datasets are left to NoteFields and
// SetGenerations.
Replica NewReplica(IWorkspace& version, std::string_view name, const ReplicaDescription& description,
                   const ReplicaOptions& options) {
  Replica replica{.id = GuidText(NewGuid()),
                  .name = String(name),
                  .owner = description.user.empty() ? CurrentCaller().user : description.user,
                  .serviceUrl = description.serviceUrl,
                  .model = options.model,
                  .direction = options.uploadOnly ? SyncDirection::Upload : description.direction,
                  .target = description.target,
                  .attachments = options.attachments,
                  .description = description};
  NoteVersion(version, &replica);
  replica.created = replica.synced = NowMoment();
  replica.serverGen = version.GetMoment();
  if (replica.target == SyncTarget::Server) replica.siblingGen = 0;

  const bool takesFiles = options.returnAttachments || options.attachments != AttachmentsSyncDirection::None;
  const Catalogue& catalogue = *version.GetStore().GetCatalogue();
  for (ReplicaDataset& dataset : replica.description.datasets) {
    // A description may be that of another replica, whose uploads say nothing of this one's.
    dataset.lastImport = 0;
    dataset.withdrawn.clear();
    dataset.strays.clear();
    dataset.missedFrom = dataset.missedUntil = 0;
    // Skipped before the lookup, so a dataset that is left out need not exist in the catalogue.
    if (dataset.leaveOut) continue;
    const DatasetEntryPtr entry = FindEntry(catalogue, dataset.datasetName);
    dataset.datasetId = entry->id;
    dataset.datasetType = entry->type;
    // Relationship classes, for example, have no table, and so neither attachments nor a
    // registration.
    if (!entry->table) continue;
    dataset.isAttachmentTable = AttachmentLinkOf(catalogue, *entry) != nullptr;
    // An attachment table goes along if either files are returned now or they are synchronised
    // later. With returnAttachments false and the direction None, it is left out here.
    dataset.leaveOut = dataset.isAttachmentTable && !takesFiles;
    replica.withAttachments |= dataset.isAttachmentTable && takesFiles;
    const Registration registration = entry->table->registration;
    // One class that is versioned in another way than by branches makes the whole replica
    // traditional.
    replica.isTraditional |= IsVersioned(registration) && registration != Registration::BranchVersioned;
  }
  return replica;
}

// Fields that the class gets later are none of the replica's.
void NoteFields(Scope& scope, Replica* replica) {
  for (const Share& share : scope.Shares()) {
    // A share knows its dataset by index, so the datasets must not be reordered or removed once
    // the Scope was made.
    std::vector<String>& names = replica->description.datasets[share.dataset].fields;
    names.clear();
    for (const Field& field : share.fields) names.push_back(field.name);
  }
}

// Gives the datasets the generations of the replica. If those given are to stay, a server
// generation counts as given from 1 and a sibling generation from 0: with 50 and 0 on the replica,
// a dataset with 42 and -1 ends up with 42 and 0, and one with 0 and 7 with 50 and 7.
void SetGenerations(Replica* replica, bool keepThoseGiven) {
  for (ReplicaDataset& dataset : replica->description.datasets) {
    if (!keepThoseGiven || dataset.serverGen < 1) dataset.serverGen = replica->serverGen;
    if (!keepThoseGiven || dataset.siblingGen < 0) dataset.siblingGen = replica->siblingGen;
  }
}

// A copy of the other's file lacks what that one lacks, and has what that one has.
void TakeStateOfFile(const ReplicaDescription& from, ReplicaDescription* to) {
  for (ReplicaDataset& dataset : to->datasets) {
    // Name and layer must both match, since two layers may show the same class with different
    // rows.
    const auto same = std::ranges::find_if(from.datasets, [&](const ReplicaDataset& other) {
      return other.layerId == dataset.layerId && EqualNoCase(other.datasetName, dataset.datasetName);
    });
    if (same == from.datasets.end()) continue;
    dataset.missedFrom = same->missedFrom;
    dataset.missedUntil = same->missedUntil;
    dataset.strays = same->strays;
    dataset.strayedAt = same->strayedAt;
  }
}

// Object ids are each file's own, so rows can be known and related by other keys only.
void CheckSynchronisable(Scope& scope, const ReplicaDescription& description) {
  for (const Share& share : scope.Shares()) {
    if (share.Info().globalId < 0) Fail(E_INVALIDARG, Format("'%s' has no global ids.", share.entry->name));
  }
  const Catalogue& catalogue = *scope.Version().GetStore().GetCatalogue();
  const auto isObjectId = [&](int32_t id, std::string_view key) {
    const TableInfo& side = *catalogue.Find(id)->table;
    return !key.empty() && side.fields.Find(key) == side.objectId;
  };
  for (const ReplicaDataset& dataset : description.datasets) {
    const DatasetEntryPtr entry = dataset.leaveOut ? nullptr : FindEntry(catalogue, dataset.datasetName);
    // Only relationship classes have keys to check. Those left out of the replica may relate by
    // whatever they like.
    if (!entry || !entry->relationship) continue;
    const RelationshipInfo& related = *entry->relationship;
    // One side is enough to refuse: the other side's rows would point at ids that mean other rows
    // in another file.
    if (isObjectId(related.origin, related.originKey) || isObjectId(related.destination, related.destinationKey)) {
      Fail(E_INVALIDARG, Format("'%s' relates rows by their object ids, which cannot be synchronised.", entry->name));
    }
  }
}

// Doesn't judge the format; one that isn't supported gets the second extension here and is refused
// by the constructor of ReplicaFile.
std::string_view ExtensionOf(const ExportOptions& form) {
  return form.format == ExportFormat::FolderGeodatabase ? ".gdb" : kDeltaExtension;
}

// A geodatabase with the rows of a replica, from its making to its sealing.
class ReplicaFile {
 public:
  ReplicaFile(const NewFile& place, const ExportOptions& form) {
    if (form.format != ExportFormat::FolderGeodatabase && form.format != ExportFormat::Sqlite) {
      Fail(E_INVALIDARG, Format("There is no export format %d.", form.format));
    }
    const Guid& factory = form.format == ExportFormat::Sqlite ? kGeoPackageFactory : kFolderGeodatabaseFactory;
    m_file = CreateScratchWorkspace(factory, place.Path().native());
  }

  // Copies the rows, then lets the caller's step complete the file. A failure in that step throws
  // before the rows get their names, and the file isn't sealed.
  void Fill(Scope& scope, const Replica& replica, const ReplicaOptions& options, const ReplicaSteps& steps) {
    m_record = CopyInto(*m_file, scope, replica, options);
    // Stored a first time here; Seal writes the record again, once the version is final.
    StoreReplica(*m_file, m_record);
    // An extract has the model None and stays a plain geodatabase, without what a client needs to
    // synchronise.
    if (replica.model != SyncModel::None) MakeClient(*m_file, scope, replica);
    if (steps.complete) ThrowIfFailed(steps.complete(m_file, m_record));
    NameOwnRows(scope, replica);
  }

  // The replica may have got a version of its own meanwhile.
  void Seal(const Replica& replica) {
    // Only the version is taken over. The rest stays as CopyInto returned it, which may differ
    // from the server's record.
    m_record.version = replica.version;
    m_record.versionId = replica.versionId;
    StoreReplica(*m_file, m_record);
    m_file->Seal();
  }

 private:
  // After the last step, since a client with a store of its own gets the ids of the server.
  void NameOwnRows(Scope& scope, const Replica& replica) {
    AtomicChange change(m_file->GetStore());
    change.Start();
    NamedRows(scope).NameThoseOf(*m_file);
    // Comes after the naming, so that whatever the filling and naming left in this table is gone
    // and the client starts with nothing to upload.
    if (replica.model != SyncModel::None) m_file->GetStore().Execute("DELETE FROM kelvo_change");
    change.Commit();
  }

  ComPtr<IWorkspace> m_file;
  Replica m_record;
};

// Gives back the id in the one spelling that GuidText makes, so that other spellings of the same
// GUID are found as taken.
String UnusedId(Store& store, std::string_view wanted) {
  const std::optional<Guid> id = GuidOf(wanted);
  if (!id) Fail(E_INVALIDARG, "The id of a replica must be a GUID.");
  // Not finding the replica is the good outcome here; no other result lets the id through.
  if (Replica taken; FindReplica(store.At({}), GuidText(*id), &taken) != E_NO_SUCH_REPLICA) {
    Fail(E_REPLICA_EXISTS, "A replica with that id exists already.");
  }
  // The lookup that was meant to fail may have left its error behind, which must not turn up in a
  // call that succeeds.
  ClearErrorInfo();
  return GuidText(*id);
}

// Inside the unit of work that registers.
void MakeOwnVersion(IWorkspace& parent, const ReplicaSteps& steps, Replica* replica) {
  String name;
  // Checked again although CreateReplica did so at its start: filling a file takes time, and
  // another replica may have got the name since.
  CheckNameIsFree(parent.GetStore(), replica->name, replica->id);
  if (steps.makeVersion) ThrowIfFailed(steps.makeVersion(&parent, replica->serverGen, &name));
  // An empty name means that the step made no version, and the replica stays with the one it has.
  if (!name.empty()) NoteVersion(*OpenVersion(parent, name), replica);
}

// The version that a replica's file was filled from, also if the caller may not see it: whoever has the file has that.
ComPtr<IWorkspace> VersionOf(Store& store, const Replica& replica) {
  // The subquery gives null if no version has this guid, and coalesce turns that into -1, which
  // can't be confused with a branch.
  const int64_t branch = QueryNumber(
      store.Connection(), "SELECT coalesce((SELECT id FROM kelvo_version WHERE guid = ?), -1)", replica.versionId);
  if (branch < 0) Fail(E_NO_SUCH_VERSION, "The version of the reference replica was deleted.");
  return store.At({.branch = branch});
}

// Tells whether the version looked the same as branch 0 at that moment. For each versioned class
// there must be no difference between the two, and branch 0 must not have been touched since the
// ancestor. With the ancestor at 100 and the moment 120, a row touched on branch 0 at 110 is
// enough for false, though the version itself has no edits.
bool ShowedDefault(IWorkspace& version, Moment moment) {
  HistoryState& state = version.GetStore().History().State();
  const int64_t branch = version.State().branch;
  const Moment ancestor =
      QueryNumber(state.store.Connection(), "SELECT " + history::AncestorAt("?1", "?2"), branch, moment);
  return std::ranges::all_of(state.VersionedClasses(), [&](const history::ClassHistoryPtr& history) {
    return history::ReadDifferences(state, *history, branch, 0, moment).empty() &&
           history::ReadTouched(state.store.Connection(), *history, 0, ancestor, moment).empty();
  });
}

// For a copy of the file of `model`, which holds what its version showed at that generation; 0 for its newest.
void GoOnFromFile(IWorkspace& filledFrom, const Replica& model, Moment generation, bool hasOwnVersion,
                  Replica* replica) {
  // A moment that was never given to the model can't be what its file holds. 0 or less means that
  // none was named, and passes.
  if (generation > 0) CheckWasGiven(model, generation);
  replica->siblingGen = model.siblingGen;
  TakeStateOfFile(model.description, &replica->description);
  // Compared as GUIDs, so that a different spelling of the same id doesn't count as another
  // version.
  const bool isElsewhere = GuidOf(replica->versionId) != GuidOf(model.versionId);
  // Same version and none of its own: the copy goes on exactly where the model stands, with its
  // open answers too.
  if (!hasOwnVersion && !isElsewhere) {
    replica->serverGen = model.serverGen;
    replica->handedOut = model.handedOut;
    replica->answers = model.answers;
    return;
  }
  // Here the file fits at one moment alone.
  if (generation <= 0) generation = NewestGiven(model);
  replica->serverGen = replica->handedOut = generation;
  // Set on each dataset as well, because SetGenerations later keeps what is 1 or more. If the
  // newest generation given is 120, all of them start at 120, whatever the description said.
  for (ReplicaDataset& dataset : replica->description.datasets) dataset.serverGen = generation;
  // The replica then follows a version that the file was not filled from. That fits only if the
  // file's version showed nothing but the rows of branch 0.
  if (!hasOwnVersion && !ShowedDefault(filledFrom, generation)) {
    Fail(E_INVALIDARG, Format("The file of the reference replica holds the version %s. Create a replica of your own.",
                              model.version));
  }
}

}  // namespace

GeoDataServer::GeoDataServer(IWorkspace* workspace, std::string_view outputFolder, std::string_view outputUrl)
    : m_workspace(workspace), m_outputFolder(outputFolder), m_outputUrl(outputUrl) {
  // HandOut appends to this, and LocalFile compares with it. Without the slash, an address under
  // "/output2" would pass for one under "/output".
  if (!m_outputUrl.ends_with('/')) m_outputUrl += '/';
}

HRESULT GeoDataServer::CreateReplica(std::string_view versionName, std::string_view name,
                                     const ReplicaDescription& description, const ReplicaOptions& options,
                                     const ExportOptions& form, Replica* made, GeoData* file,
                                     const ReplicaSteps& steps) {
  return Guarded([&] {
    const ComPtr<IWorkspace> version = OpenVersion(NeedWorkspace(m_workspace), versionName);
    // Early, before the long copying; MakeOwnVersion repeats it within the registration.
    CheckNameIsFree(version->GetStore(), name, "");
    CheckNoSessionEdits(*version);
    Replica replica = NewReplica(*version, name, description, options);
    Scope scope(*version, replica.description);
    CheckSynchronisable(scope, replica.description);
    NoteFields(scope, &replica);
    // The file is filled with the present state, so generations that came with the description
    // don't apply.
    SetGenerations(&replica, false);
    replica.handedOut = replica.serverGen;

    NewFile place(m_outputFolder, ExtensionOf(form));
    ReplicaFile copy(place, form);
    copy.Fill(scope, replica, options, steps);
    // Packing takes long and must not hold the write lock; such a file names the version that it was copied from.
    if (form.compressed) {
      // The record must be sealed before packing, so this file can't name a version that is made
      // for the replica afterwards.
      copy.Seal(replica);
      place.Compress();
    }
    AtomicChange registration(version->GetStore());
    registration.Start();
    // Before sealing, so that an uncompressed file names the replica's own version. Sealing within
    // the unit of work also means that nothing is registered if it fails.
    MakeOwnVersion(*version, steps, &replica);
    if (!form.compressed) copy.Seal(replica);
    StoreReplica(*version, replica);
    registration.Commit();
    *file = HandOut(place.Path(), form.compressed);
    // Last, once the registration is committed; until then a failure leaves the file unkept.
    place.Keep();
    *made = std::move(replica);
    return S_OK;
  });
}

HRESULT GeoDataServer::Extract(std::string_view versionName, std::string_view target,
                               const ReplicaDescription& description, const ReplicaOptions& options,
                               const ExportOptions& form, GeoData* file, const ReplicaSteps& steps) {
  return Guarded([&] {
    const ComPtr<IWorkspace> version = OpenVersion(NeedWorkspace(m_workspace), versionName);
    Replica replica = NewReplica(*version, "extract", description, options);
    // Overrides the model asked for, so Fill makes no client. Nothing is registered either, and
    // classes without global ids are welcome, as CheckSynchronisable isn't called.
    replica.model = SyncModel::None;
    Scope scope(*version, replica.description);
    NoteFields(scope, &replica);
    SetGenerations(&replica, false);

    // A target names the file itself; otherwise a new one is made in the output folder.
    NewFile place = target.empty() ? NewFile(m_outputFolder, ExtensionOf(form)) : NewFile(target);
    ReplicaFile copy(place, form);
    copy.Fill(scope, replica, options, steps);
    copy.Seal(replica);
    if (form.compressed) place.Compress();
    *file = HandOut(place.Path(), form.compressed);
    place.Keep();
    return S_OK;
  });
}

HRESULT GeoDataServer::RegisterReplica(std::string_view versionName, std::string_view name, std::string_view reference,
                                       const ReplicaDescription& description, const ReplicaOptions& options,
                                       Moment serverGen, Moment siblingGen, String* id, const ReplicaSteps& steps) {
  return Guarded([&] {
    const ComPtr<IWorkspace> version = OpenVersion(NeedWorkspace(m_workspace), versionName);
    Store& store = version->GetStore();
    ComPtr<IWorkspace> parent = version;
    Replica replica = NewReplica(*version, name, description, options);
    // Kept apart, as the replica's own generation may be set back below while the checks still
    // need the present moment.
    const Moment now = replica.handedOut = replica.serverGen;
    AtomicChange registration(store);
    registration.Start();
    // The reference has two meanings: with registerForServer it is the id that the new replica
    // shall have, otherwise the id of a replica whose file was copied.
    if (!reference.empty() && options.registerForServer) {
      replica.id = UnusedId(store, reference);
    } else if (!reference.empty()) {
      const Replica model = ReadReplica(store, reference);
      parent = VersionOf(store, model);
      GoOnFromFile(*parent, model, serverGen, steps.makeVersion != nullptr, &replica);
    }
    // What the caller states comes after GoOnFromFile and so wins over the model's.
    if (serverGen > 0) replica.serverGen = serverGen;
    if (siblingGen > 0) replica.siblingGen = siblingGen;
    // Datasets that have generations keep them. With 150 stated at moment 200, a dataset at 0 gets
    // 150 and one at 120 stays there.
    SetGenerations(&replica, true);
    Scope scope(*version, replica.description);
    CheckSynchronisable(scope, replica.description);
    NoteFields(scope, &replica);
    for (const Share& share : scope.Shares()) {
      const Moment generation = replica.description.datasets[share.dataset].serverGen;
      // Each class is checked at its own generation, and only if the replica downloads, since only
      // then are changes read from that point.
      if (Downloads(replica.direction)) CheckGeneration(share, generation, now);
    }
    // An own version branches off the version that the file was filled from, which is the model's
    // if there is one.
    MakeOwnVersion(*parent, steps, &replica);
    StoreReplica(*version, replica);
    registration.Commit();
    *id = replica.id;
    return S_OK;
  });
}

GeoData GeoDataServer::HandOut(const path& file, bool compressed) const {
  const path inside = file.lexically_relative(m_outputFolder);
  const bool isInside = !inside.empty() && *inside.begin() != "..";
  return {.compressed = compressed,
          .address = isInside ? m_outputUrl + PercentEncode(inside.native(), "/") : file.native()};
}

// Finds the file for data that a client sends: embedded bytes are written to a new file in the
// output folder, and an address under the output URL is turned back into the path that HandOut
// made it from.
HRESULT GeoDataServer::LocalFile(const GeoData& data, std::string_view extension, String* file) {
  return Guarded([&] {
    path local;
    if (data.transport == GeoDataTransport::Embedded) {
      NewFile written(m_outputFolder, extension);
      WriteWholeFile(written.Path(), data.bytes);
      written.Keep();
      local = written.Path();
    } else if (data.address.starts_with(m_outputUrl)) {
      // The prefix is cut off before decoding, so that encoded characters can't change what was
      // compared.
      local = ResolveInside(m_outputFolder, PercentDecode(data.address.substr(m_outputUrl.size()), false));
    } else {
      Fail(E_ACCESSDENIED, "The address lies outside of the output folder.");
    }
    *file = local;
    return S_OK;
  });
}

}  // namespace kelvo
