// Edits and their results in streams and XML.

#include "base/collections.h"
#include "faces/value_faces.h"

namespace orvane {

namespace {

// Peers know the deletes as 32-bit ids.
struct AsLongArray {
  using Ids = std::optional<std::vector<int64_t>>;
  using Stored = ComPtr<ILongArray>;
  // A missing list and an empty one stay distinct: without a value *array is left as it came and
  // no list is created, while an empty vector gives a list with no entries.
  static HRESULT Pack(const Ids& ids, Stored* array) {
    if (!ids) return S_OK;
    RETURN_IF_FAILED(CreateList(array->Out()));
    for (const int64_t id : *ids) {
      int32_t narrow = 0;
      // Ids are 64-bit in memory. If AsInt32 refuses one, its error ends the packing, so that a
      // list without that id cannot pass for the whole; the entries added before it stay in the
      // array.
      RETURN_IF_FAILED(AsInt32::Pack(id, &narrow));
      RETURN_IF_FAILED((*array)->Add(narrow));
    }
    return S_OK;
  }
  // The reset comes first so that a null array gives no value instead of the ids from before. An
  // array without entries gives an empty vector, which matches what Pack makes of it.
  static HRESULT Unpack(const Stored& array, Ids* ids) {
    ids->reset();
    if (array) ids->emplace(array->Items().begin(), array->Items().end());
    return S_OK;
  }
};

// Where a row names two forms, the first is for the stream and the second for XML. The object id
// therefore keeps its full width in the stream and is narrowed by AsInt32 in XML alone.
constexpr ValueMember kEditResultMembers[] = {
    MemberOf<&EditResult::code>("Code"),
    MemberOf<&EditResult::description>("Description"),
    MemberOf<&EditResult::globalId>("GlobalID").UnlessEmpty(),
    MemberOf<&EditResult::objectId, AsIs, AsInt32>("OID"),
    MemberOf<&EditResult::succeeded>("Succeeded"),
};

constexpr ValueMember kSplitEditMembers[] = {
    MemberOf<&SplitEdit::objectId>("ObjectID"),
    MemberOf<&SplitEdit::geometry>("Geometry").Of("Geometry"),
    MemberOf<&SplitEdit::results>("Results"),
};

constexpr ValueMember kDivideEditMembers[] = {
    MemberOf<&DivideEdit::globalId>("GlobalID"),
    MemberOf<&DivideEdit::numUnits>("NumUnits"),
    MemberOf<&DivideEdit::dividedGlobalIds>("DividedGlobalIDs"),
    MemberOf<&DivideEdit::connectedEdgeGlobalIds>("ConnectedEdgeGlobalIDs"),
};

constexpr ValueMember kCombineEditMembers[] = {
    MemberOf<&CombineEdit::globalIds>("GlobalIDs"),
    MemberOf<&CombineEdit::combinedGlobalId>("CombinedGlobalID"),
    MemberOf<&CombineEdit::deletedGlobalIds>("DeletedGlobalIDs"),
};

constexpr ValueMember kDeleteAssociationEditMembers[] = {MemberOf<&DeleteAssociationEdit::association>("Association")};

// Deletes has one form for both media, so its ids are narrowed in the stream too. The last four
// rows have no element name: splits, divisions, combinations and deleted associations do not
// travel with a stored table edit, although some of their types have member tables above.
constexpr ValueMember kTableEditMembers[] = {
    ObjectMember<&TableEdit::adds>("Adds"),
    MemberOf<&TableEdit::deletes, AsLongArray>("Deletes").Of("ArrayOfInt"),
    MemberOf<&TableEdit::layerOrTableId>("LayerOrTableID"),
    ObjectMember<&TableEdit::updates>("Updates"),
    UnstoredMember<&TableEdit::splits>(),
    UnstoredMember<&TableEdit::divideGroupedObjects>(),
    UnstoredMember<&TableEdit::combineGroupedObjects>(),
    UnstoredMember<&TableEdit::deleteAssociations>(),
};

constexpr ValueMember kTableEditResultMembers[] = {
    ObjectMember<&TableEditResult::addResults>("AddResults"),
    ObjectMember<&TableEditResult::deleteResults>("DeleteResults"),
    MemberOf<&TableEditResult::layerOrTableId>("LayerOrTableID"),
    ObjectMember<&TableEditResult::updateResults>("UpdateResults"),
};

}  // namespace

}  // namespace orvane

using namespace orvane;

// Generic code that knows just the C++ type finds the rows through ValueTraits. No type here
// passes a list of save versions, and accordingly no row above is marked with Since.
constinit const ValueType ValueTraits<EditResult>::kType = ValueTypeOf<EditResult>(kEditResultMembers);
constinit const ValueType ValueTraits<SplitEdit>::kType = ValueTypeOf<SplitEdit>(kSplitEditMembers);
constinit const ValueType ValueTraits<DivideEdit>::kType = ValueTypeOf<DivideEdit>(kDivideEditMembers);
constinit const ValueType ValueTraits<CombineEdit>::kType = ValueTypeOf<CombineEdit>(kCombineEditMembers);
constinit const ValueType ValueTraits<DeleteAssociationEdit>::kType =
    ValueTypeOf<DeleteAssociationEdit>(kDeleteAssociationEditMembers);
constinit const ValueType ValueTraits<TableEdit>::kType = ValueTypeOf<TableEdit>(kTableEditMembers);
constinit const ValueType ValueTraits<TableEditResult>::kType = ValueTypeOf<TableEditResult>(kTableEditResultMembers);
