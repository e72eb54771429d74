/*
 * Defines the tables of the sample town in code and creates them in a workspace. Each table has a
 * function that starts with Begin, appends fields through Add and returns a TableInfo; those that
 * record who edited them end with Track. Add returns the index of the new field, and domains,
 * defaults, full text and subtypes refer to fields by that index, so fields are appended and not
 * reordered. CreateClasses creates the tables first and then the relationships, which need the
 * tables' ids.
 */
#include "town.h"

namespace kelvo::town {
namespace {

// ETRS89 / UTM zone 32N.
constexpr int32_t kReference = 25832;

// Sets no domain type and so relies on Domain's default, whereas Range names its own. Under the
// Duplicate policy both parts of a split feature keep the value.
DomainPtr Codes(String name, FieldType type, std::vector<CodedValue> codes) {
  Domain domain;
  domain.name = std::move(name);
  domain.fieldType = type;
  domain.codes = std::move(codes);
  domain.split = SplitPolicy::Duplicate;
  return std::make_shared<Domain>(std::move(domain));
}

// The policy is a parameter because amounts must be shared out when a feature is split, while a
// rating or a height holds for each part.
DomainPtr Range(String name, FieldType type, int32_t low, int32_t high, SplitPolicy split = SplitPolicy::Duplicate) {
  Domain domain;
  domain.name = std::move(name);
  domain.type = DomainType::Range;
  domain.fieldType = type;
  domain.low = low;
  domain.high = high;
  domain.split = split;
  return std::make_shared<Domain>(std::move(domain));
}

// The index stays valid while later fields are added, since each goes to the end.
int Add(TableInfo& info, std::string_view name, String alias, FieldType type, int32_t length = 0) {
  Field field;
  field.name = name;
  field.alias = std::move(alias);
  field.type = type;
  field.length = length;
  info.fields.Add(std::move(field));
  return info.fields.Count() - 1;
}

int Add(TableInfo& info, std::string_view name, String alias, const DomainPtr& domain, Variant initial = {}) {
  // The field takes its type from the domain, so the two cannot disagree. The length matters for
  // text codes and must hold the longest of them, at present seven characters, as in "asphalt".
  const int field = Add(info, name, std::move(alias), domain->fieldType, 16);
  info.fields[field].domain = domain;
  info.fields[field].defaultValue = std::move(initial);
  return field;
}

TableInfo Begin(String name, String alias, GeometryType shapes = GeometryType::None) {
  TableInfo info;
  info.name = std::move(name);
  info.alias = std::move(alias);
  info.registration = Registration::BranchVersioned;
  Add(info, "object_id", "Object ID", FieldType::OID);
  // Tables without shapes skip this field, so the first field after object_id has index 1 there
  // and 2 in the others.
  if (shapes != GeometryType::None) info.fields[Add(info, "shape", "Shape", FieldType::Geometry)].geometryType = shapes;
  return info;
}

// Appends the four tracking fields and takes their names from the fields just added, so the
// settings cannot name a column that is missing. It is called last, which puts these columns
// behind the table's own.
void Track(TableInfo& info) {
  info.tracking.enabled = true;
  info.tracking.creator = info.fields[Add(info, "creator", "Created by", FieldType::String, 255)].name;
  info.tracking.created = info.fields[Add(info, "created", "Created on", FieldType::Date)].name;
  info.tracking.editor = info.fields[Add(info, "editor", "Last edited by", FieldType::String, 255)].name;
  info.tracking.edited = info.fields[Add(info, "edited", "Last edited on", FieldType::Date)].name;
}

TableInfo Places() {
  TableInfo info = Begin("places", "Places", GeometryType::Point);
  info.fullText.push_back(Add(info, "name", "Name", FieldType::String, 60));
  Add(info, "category", "Category",
      Codes("place_category", FieldType::String,
            {{"civic", "Public building"}, {"food", "Food and drink"}, {"shop", "Shop"}, {"sight", "Sight"}}),
      "shop");
  info.fullText.push_back(Add(info, "description", "Description", FieldType::String, 255));
  // There is no default here, so a new place starts without a rating instead of with an invented
  // one.
  Add(info, "rating", "Rating", Range("rating", FieldType::SmallInteger, 1, 5));
  Add(info, "opened", "Opened", FieldType::Date);
  Track(info);
  return info;
}

TableInfo Trees() {
  TableInfo info = Begin("trees", "Trees", GeometryType::Point);
  info.subtypeField = Add(info, "kind", "Kind", FieldType::Integer);
  // The field itself has no domain, because the permitted species depend on the kind; each subtype
  // below brings its own list.
  const int species = Add(info, "species", "Species", FieldType::String, 16);
  const auto addKind = [&](TreeKind code, String name, String domain, std::vector<CodedValue> codes) {
    // The first code of a list is also the default, so its order matters: a new conifer starts as
    // "pine". The list must not be empty.
    const Variant usual = codes.front().code;
    info.subtypes.push_back({code, name, {{species, Codes(domain, FieldType::String, codes)}}, {{species, usual}}});
  };
  addKind(kBroadleaf, "Broadleaf", "broadleaf_species", {{"lime", "Lime"}, {"oak", "Oak"}, {"willow", "Willow"}});
  addKind(kConifer, "Conifer", "conifer_species", {{"pine", "Scots pine"}, {"yew", "Yew"}});
  addKind(kFruitTree, "Fruit tree", "fruit_species", {{"apple", "Apple"}, {"pear", "Pear"}, {"cherry", "Cherry"}});
  Add(info, "height", "Height (m)", Range("tree_height", FieldType::Double, 0, 60));
  Add(info, "planted", "Planted", FieldType::Date);
  Track(info);
  return info;
}

TableInfo Streets() {
  TableInfo info = Begin("streets", "Streets", GeometryType::Polyline);
  info.fullText.push_back(Add(info, "name", "Name", FieldType::String, 60));
  info.subtypeField = Add(info, "kind", "Kind", FieldType::Integer);
  const int surface =
      Add(info, "surface", "Surface",
          Codes("surface", FieldType::String, {{"asphalt", "Asphalt"}, {"cobbles", "Cobbles"}, {"gravel", "Gravel"}}));
  const int limit =
      Add(info, "speed_limit", "Speed limit (km/h)", Range("speed_limit", FieldType::SmallInteger, 5, 70));
  // Each kind sets its own defaults: a main road starts with asphalt and 50, a lane with cobbles
  // and 20. A footpath gets no speed limit, so that field stays empty.
  info.subtypes = {{kMainRoad, "Main road", {}, {{surface, "asphalt"}, {limit, 50}}},
                   {kLane, "Lane", {}, {{surface, "cobbles"}, {limit, 20}}},
                   {kFootpath, "Footpath", {}, {{surface, "gravel"}}}};
  // Must be one of the subtype codes listed above.
  info.defaultSubtype = kLane;
  Add(info, kLengthField, "Length (m)", FieldType::Double);
  Track(info);
  return info;
}

TableInfo Buildings() {
  TableInfo info = Begin("buildings", "Buildings", GeometryType::Polygon);
  Add(info, "address", "Address", FieldType::String, 80);
  Add(info, "use", "Use", Codes("building_use", FieldType::SmallInteger, {{1, "Home"}, {2, "Business"}, {3, "Public"}}),
      1);
  Add(info, "floors", "Floors", Range("floors", FieldType::SmallInteger, 1, 8), 2);
  // Residents are a count, so a split shares them by size: 30 people in a building cut two to one
  // become 20 and 10. Duplicating them would raise the total.
  Add(info, "residents", "Residents", Range("residents", FieldType::Integer, 0, 500, SplitPolicy::GeometryRatio));
  Add(info, "year_built", "Year built", FieldType::SmallInteger);
  Add(info, kLengthField, "Perimeter (m)", FieldType::Double);
  Add(info, kAreaField, "Area (m²)", FieldType::Double);
  Track(info);
  return info;
}

TableInfo Land() {
  TableInfo info = Begin("land", "Land", GeometryType::Polygon);
  Add(info, "name", "Name", FieldType::String, 60);
  Add(info, "cover", "Cover",
      Codes("land_cover", FieldType::String,
            {{"park", "Park"}, {"wood", "Wood"}, {"orchard", "Orchard"}, {"water", "Water"}, {"square", "Square"}}),
      "park");
  Add(info, kLengthField, "Perimeter (m)", FieldType::Double);
  Add(info, kAreaField, "Area (m²)", FieldType::Double);
  return info;
}

TableInfo Inspections() {
  TableInfo info = Begin("inspections", "Tree inspections");
  // Holds the global id of the inspected tree. The type has to be GUID because Relate joins by
  // global id, and the name must match the foreign key in CreateRelationships.
  Add(info, "tree", "Tree", FieldType::GUID);
  Add(info, "inspected", "Inspected on", FieldType::Date);
  Add(info, "condition", "Condition",
      Codes("tree_condition", FieldType::SmallInteger, {{1, "Healthy"}, {2, "Needs care"}, {3, "Unsafe"}}), 1);
  Add(info, "note", "Note", FieldType::String, 255);
  Track(info);
  return info;
}

TableInfo Owners() {
  TableInfo info = Begin("owners", "Owners");
  // An owner without a name is refused, unlike the other fields defined here, which keep Field's
  // default.
  info.fields[Add(info, "name", "Name", FieldType::String, 60)].nullable = false;
  Add(info, "email", "E-mail", FieldType::String, 120);
  return info;
}

ComPtr<ITable> Create(IWorkspace* workspace, TableInfo info) {
  // Added here and not in Begin, so that every table gets one, behind all its other fields. The
  // relationships depend on it. The info is a copy, so the caller's stays as it was.
  Add(info, "global_id", "Global ID", FieldType::GlobalID);
  ComPtr<ISpatialReference> reference;
  Must(FindReference(kReference, 0, reference.Out()));
  ComPtr<ITable> table;
  // The reference is passed for tables without shapes too, so one path serves all.
  Must(workspace->CreateClass(info, reference, table.Out()));
  return table;
}

ComPtr<IRelationshipClass> Relate(IWorkspace* workspace, std::string_view name, RelationshipInfo wanted) {
  // Set here for every relationship, so callers cannot forget it; keys then hold global ids and
  // not object ids.
  wanted.byGlobalId = true;
  ComPtr<IRelationshipClass> relationship;
  Must(workspace->CreateRelationshipClass(name, wanted, relationship.Out()));
  return relationship;
}

void CreateRelationships(IWorkspace* workspace, Classes* classes) {
  RelationshipInfo inspected;
  inspected.origin = classes->trees->Id();
  inspected.destination = classes->inspections->Id();
  inspected.originForeignKey = "tree";
  // Makes the inspections parts of their tree, which do not outlive it.
  inspected.composite = true;
  inspected.forwardLabel = "Inspections";
  inspected.backwardLabel = "Tree";
  Relate(workspace, "tree_inspections", inspected);

  RelationshipInfo owned;
  owned.origin = classes->buildings->Id();
  owned.destination = classes->owners->Id();
  // A building can have several owners and an owner several buildings, so neither table can hold
  // the key. The pairs go into a table of their own, with the columns "building" and "owner".
  owned.cardinality = Cardinality::ManyToMany;
  owned.originForeignKey = "building";
  owned.destinationForeignKey = "owner";
  owned.forwardLabel = "Owners";
  owned.backwardLabel = "Buildings";
  // The relationship is itself that table of pairs; asking it for ITable lets rows be added to it
  // like any other.
  classes->ownership = query<ITable>(Relate(workspace, "ownership", owned));

  RelationshipInfo attached;
  // The origin is all that is given: the files belong to places, and no table created here is
  // their destination.
  attached.origin = classes->places->Id();
  attached.attachment = true;
  Relate(workspace, "place_files", attached);
}

}  // namespace

// A map that is made from the catalogue numbers its layers in this order, as town.map.json does.
Classes CreateClasses(IWorkspace* workspace) {
  Classes classes;
  classes.places = Create(workspace, Places());
  classes.trees = Create(workspace, Trees());
  classes.streets = Create(workspace, Streets());
  classes.buildings = Create(workspace, Buildings());
  classes.land = Create(workspace, Land());
  classes.inspections = Create(workspace, Inspections());
  classes.owners = Create(workspace, Owners());
  // Comes last, since it reads the ids of the tables created above, and it fills in the one member
  // still null, ownership.
  CreateRelationships(workspace, &classes);
  return classes;
}

}  // namespace kelvo::town
