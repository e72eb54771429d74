/*
 * Builds data objects from lists of values and runs edits on a layer as one unit of work. AddRows
 * and UpdateRows wrap the objects in a source and go through InUnit, which leaves its findings in
 * outcome, where Results turns them into short texts.
 */
#include "edit_fixture.h"

namespace orvane::test {

DataObjects Objects(const std::vector<Values>& rows) {
  DataObjects made;
  for (const Values& values : rows) {
    DataObject& object = made.objects.emplace_back();
    Must(CreatePropertySet(object.properties.Out()));
    for (const auto& [name, value] : values) {
      if (name == "shape") {
        object.geometry = query<IGeometry>(value.Object());
      } else {
        Must(object.properties->SetProperty(name, value));
      }
    }
  }
  return made;
}

HRESULT EditTest::InUnit(const GraphicFeatureLayer& layer, const Work<void()>& edit) {
  // Cleared before each unit, so that a test reads only the results of its last run, even after a
  // failure.
  outcome = {};
  EditGuard guard(layer.source.workspace);
  guard.Start();
  const HRESULT result = Guarded(edit);
  // Without the commit the guard ends the unit when it goes out of scope.
  if (Succeeded(result)) guard.Commit();
  return result;
}

HRESULT EditTest::AddRows(const GraphicFeatureLayer& layer, const DataObjects& rows) {
  DataObjectsSource source(rows);
  return InUnit(layer, [&] { Add(layer, source, options, outcome); });
}

HRESULT EditTest::UpdateRows(const GraphicFeatureLayer& layer, const DataObjects& rows) {
  DataObjectsSource source(rows);
  // The qualifier is needed, as the test namespace has an Update of its own that would be found
  // first.
  return InUnit(layer, [&] { orvane::Update(layer, source, options, outcome); });
}

void EditTest::LetOnlyOwnersEdit() {
  ownership = {.enabled = true, .othersMayDelete = false, .othersMayUpdate = false};
  options.userName = "ann";
}

Texts EditTest::Results() const {
  // Kinds are told by their distance from the code of Unreadable, which itself gives 0. The 64 bit
  // type keeps the subtraction from overflowing.
  const int64_t firstKind = ErrorOf(EditErrorKind::Unreadable).code;
  Texts texts;
  for (const EditResult& result : outcome.results) {
    const int64_t kind = result.code - firstKind;
    const String failure = kind >= 0 && kind < 100 ? Format("%d", kind) : Format("%X", result.code);
    texts.push_back(Format("%d %s", result.objectId, result.succeeded ? "ok" : failure));
  }
  return texts;
}

}  // namespace orvane::test
