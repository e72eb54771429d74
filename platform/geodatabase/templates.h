#pragma once

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "geodatabase/table.h"
#include "json/document.h"

// Editing templates that live in the data, in two tables without history: all versions and moments share them.
namespace kelvo {

struct ParameterName;

enum class TemplateType : int32_t { Feature = 0, Group = 1, Preset = 2 };
enum class TemplateStatus : int32_t { Private = 0, Protected = 1 };

// A member that is not engaged is null in the table, and an update leaves it alone. An empty text, the null GUID and
// the subtype -1 are stored as null.
struct SharedTemplate {
  int64_t id = -1;
  Guid globalId;
  std::optional<TemplateType> type;
  std::optional<TemplateStatus> status;
  std::optional<Guid> defaultTool, dataset;
  std::optional<int32_t> subtype;
  std::optional<bool> visible;
  std::optional<String> name, description, tags, thumbnail, user, definition, hash;
};

// A template needs something else: another template, a relationship class or a dataset.
struct TemplateReference {
  enum class Kind : int32_t { Template = 1, RelationshipClass = 2, Dataset = 3 };
  Kind kind = Kind::Template;
  Guid origin, destination;
};

// False when they are there.
bool CreateTemplateTables(IWorkspace* workspace);
bool IsTemplateTable(ITable* table);
bool WorkspaceSupportsEditingTemplates(IWorkspace* workspace);

// The rows of the two tables. It checks nothing; writes belong into a unit of work.
class TemplateStore {
 public:
  enum class Definitions { Left, Read };
  enum class Side { Origin, Destination };

  // E_NOT_FOUND for a workspace without the tables.
  void Open(IWorkspace* workspace);
  TableInfoPtr Info() const { return m_templates->Info(); }

  // By ascending id. `datasets` and `ids` restrict where they are not empty.
  std::vector<SharedTemplate> Search(std::span<const Guid> datasets, const IdSet& ids, Definitions definitions) const;
  // Those that exist.
  std::vector<SharedTemplate> Find(std::span<const Guid> globalIds, Definitions definitions = Definitions::Left) const;
  // Gives it its id. A global id in use fails.
  void Insert(SharedTemplate* added) const;
  // The row with that id.
  void Update(const SharedTemplate& changed) const;
  void Delete(std::span<const Guid> globalIds) const;

  // Those that have one of the GUIDs on that side.
  std::vector<TemplateReference> FindReferences(Side side, std::span<const Guid> guids) const;
  void AddReferences(std::span<const TemplateReference> references) const;
  void DeleteReferences(std::span<const Guid> origins) const;

 private:
  ComPtr<ITable> m_templates, m_references;
};

// A definition is {"attributes", "relationships": [{"relationshipClass" or "relationshipId", "template"}]} for a
// feature template, and {"basePart", "parts": [{"template", "dataset", "geometry", "attributes"}]} for the others.

extern const ParameterName kTemplateDefinitionNames[5];

// What a definition names, as far as it can be read; EncodeDefinition refuses the rest.
struct TemplateReferences {
  struct Related {
    // The null GUID for an id that the workspace does not have.
    Guid relationshipClass, templateId;
  };
  std::optional<Guid> basePart;
  // Each once, in the order of the definition. Base part and related templates are among them.
  std::vector<Guid> templates, datasets;
  std::vector<Related> related;
};

// Sees every text among the attributes and may change it. False refuses it, and in decoding leaves it out.
using TextScreen = std::function<bool(const Guid& dataset, std::string_view field, String* text)>;

struct DefinitionContext {
  IWorkspace* workspace = nullptr;
  // Of the shapes as the client has them.
  ISpatialReference* reference = nullptr;
  TextScreen screen;
  // Attributes of other fields are refused on the way in, as unknown ones are, and left out on the way out.
  std::function<bool(const Guid& dataset, std::string_view field)> isPublished;
  // Between the ids that clients know and relationship classes. The null GUID and -1 for unknown ones.
  std::function<Guid(int32_t id)> relationshipClassOf;
  std::function<int32_t(const Guid& relationshipClass)> relationshipIdOf;
};

TemplateReferences ReadReferences(const DefinitionContext& context, TemplateType type, IJSONObject* definition);
// Sets `definition` and `hash` of a template that has its type and dataset: the JSON text with shapes in the dataset's
// reference and relationship classes by GUID, and its SHA-256. Of a stored definition that it has already, the
// attributes that clients do not see stay. `refused` names the member: with E_FIELD_VALUE one that
// the screen refused, with E_INVALIDARG one that is unknown, of another type, no GUID, no shape or no field.
HRESULT EncodeDefinition(const DefinitionContext& context, IJSONObject* definition, SharedTemplate* of,
                         String* refused);
// The way back, with each "relationshipId" added.
String DecodeDefinition(const DefinitionContext& context, const SharedTemplate& of);

}  // namespace kelvo
