/*
 * Reads datum transformations from JSON, writes them back, and finds the one that links two
 * spatial references. A transformation is a chain of steps, each an operation code with a
 * direction. On reading, every step is looked up in PROJ and must begin at the datum where the one
 * before ended, so the finished object knows the datums at its two ends. Joins compares these ends
 * with the datums of two references, and both choosing the steps and attaching a transformation to
 * a reference rest on it.
 */
#include "geometry/detail/transformation.h"

#include <algorithm>
#include <ranges>

#include "base/text.h"
#include "com/variant.h"
#include "geometry/detail/coordinate_system.h"
#include "geometry/detail/json_values.h"
#include "geometry/encoding.h"
#include "geometry/parameters.h"
#include "json/document.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

using geo::DatumStep;
using geo::Pj;
using geo::ProjContext;

constexpr int32_t kMaxSteps = 8;

// Code and Forward describe a single step only. A chain answers 0 and true, so its steps have to
// be read through StepsOf.
class Transformation : public Object<IGeoTransformation> {
 public:
  int32_t Code() noexcept override { return steps.size() == 1 ? steps[0].code : 0; }
  bool Forward() noexcept override { return steps.size() != 1 || steps[0].forward; }
  const String& Name() noexcept override { return name; }

  std::vector<DatumStep> steps;
  String name, fromDatum, toDatum;
};

// The cast is unchecked: the object must be of this class, and the caller must have ruled out
// null.
const Transformation& Of(IGeoTransformation* transformation) { return *static_cast<Transformation*>(transformation); }

[[noreturn]] void RefuseUnreadable() { Fail(E_INVALIDARG, "The datum transformation cannot be read."); }

ComPtr<IGeoTransformation> MakeTransformation(std::vector<DatumStep> steps) {
  const auto made = Make<Transformation>();
  for (const DatumStep& step : steps) {
    const Pj operation = geo::FindByCode(step.code, PJ_CATEGORY_COORDINATE_OPERATION);
    String from = geo::DatumOf(Pj(operation ? proj_get_source_crs(ProjContext(), operation.get()) : nullptr).get());
    String to = geo::DatumOf(Pj(operation ? proj_get_target_crs(ProjContext(), operation.get()) : nullptr).get());
    // An operation whose grid is missing is refused here, on reading, and not only when
    // coordinates are projected.
    if (from.empty() || to.empty() || !proj_coordoperation_is_instantiable(ProjContext(), operation.get())) {
      Fail(E_INVALIDARG, Format("The datum transformation %d is unknown or lacks its grid.", step.code));
    }
    // Swapped before the comparison, so that a backward step links by the ends it really has. A to
    // B followed by C to B backward makes a chain from A to C.
    if (!step.forward) std::swap(from, to);
    // Empty only before the first step, since a step without datums has failed above.
    if (made->fromDatum.empty()) {
      made->fromDatum = from;
    } else if (made->toDatum == from) {
      made->name += " + ";
    } else {
      Fail(E_INVALIDARG, "The steps of the datum transformation do not follow each other.");
    }
    made->name += geo::NameOf(operation.get());
    made->toDatum = to;
  }
  made->steps = std::move(steps);
  return made;
}

bool ReadStep(const Variant& json, std::vector<DatumStep>* steps) {
  DatumStep step;
  Variant code = json;
  if (const auto object = query<IJSONObject>(json.Object())) {
    code = object->GetVariant(c_code);
    // The direction may be left out, but one that is given and cannot be read refuses the step.
    if (geo::IsGiven(object, "forward") && !object->Get("forward", &step.forward)) return false;
  }
  if (!geo::ReadCode(code, &step.code)) return false;
  steps->push_back(step);
  return true;
}

bool ReadSteps(const Variant& json, std::vector<DatumStep>* steps) {
  const auto list = Member<ComPtr<IJSONArray>>(query<IJSONObject>(json.Object()), "steps");
  // Without a list of steps the value itself is read as one step.
  if (!list) return ReadStep(json, steps);
  const int32_t count = (*list)->Count();
  // A list longer than the limit is not read at all; the steps stay empty, so it is refused just
  // like an empty list.
  for (int32_t i = 0; i < count && count <= kMaxSteps; ++i) {
    if (!ReadStep((*list)->GetVariant(i), steps)) return false;
  }
  return !steps->empty();
}

constexpr ParameterName kStepNames[] = {{c_code}, {"forward"}};

}  // namespace

constinit const ParameterName kTransformationNames[] = {{c_code}, {"forward"}, {"steps", kStepNames}};

const std::vector<DatumStep>& geo::StepsOf(IGeoTransformation* transformation) { return Of(transformation).steps; }

std::vector<DatumStep> geo::StepsBetween(ISpatialReference* from, ISpatialReference* to) {
  // The transformations of the target come before those of the source, and within each the one
  // added last wins.
  for (ISpatialReference* end : {to, from}) {
    for (IGeoTransformation* transformation : std::views::reverse(TransformationsOf(end))) {
      bool forward = true;
      if (!Joins(transformation, from, to, &forward)) continue;
      // A copy, so that turning it round leaves the shared transformation as it is.
      std::vector<DatumStep> steps = StepsOf(transformation);
      if (!forward) {
        // The way back takes the steps in reverse order and each in the other direction: 1 then 2,
        // both forward, become 2 backward, then 1 backward.
        std::reverse(steps.begin(), steps.end());
        for (DatumStep& step : steps) step.forward = !step.forward;
      }
      return steps;
    }
  }
  // Empty when no transformation of either reference joins the two datums.
  return {};
}

ComPtr<IGeoTransformation> ReadTransformation(const Variant& json) {
  const Variant value = geo::ParseIfDocument(json);
  // No value is no transformation and gives null, which is not an error here, though
  // ReadTransformations refuses it as an entry of its list.
  if (value.IsNothing()) return nullptr;
  std::vector<DatumStep> steps;
  if (!ReadSteps(value, &steps)) RefuseUnreadable();
  return MakeTransformation(std::move(steps));
}

std::vector<ComPtr<IGeoTransformation>> ReadTransformations(const Variant& json) {
  const Variant value = geo::ParseIfDocument(json);
  if (value.IsNothing()) return {};
  const auto array = query<IJSONArray>(value.Object());
  if (!array) RefuseUnreadable();
  std::vector<ComPtr<IGeoTransformation>> list(array->Count());
  for (int32_t i = 0; i < array->Count(); ++i) {
    list[i] = ReadTransformation(array->GetVariant(i));
    if (!list[i]) RefuseUnreadable();
  }
  return list;
}

void AppendTransformation(IGeoTransformation* transformation, String* out) {
  if (!transformation) {
    *out += "null";
    return;
  }
  const std::vector<DatumStep>& steps = Of(transformation).steps;
  // A single step is written as a plain object and only a chain gets the list; ReadSteps takes
  // both forms.
  if (steps.size() > 1) *out += R"({"steps":[)";
  for (const DatumStep& step : steps) {
    if (&step != steps.data()) *out += ',';
    *out += Format(R"({"code":%d,"forward":%s})", step.code, step.forward ? "true" : "false");
  }
  if (steps.size() > 1) *out += "]}";
}

// True in either direction, with the direction told through forward, which may be null and is left
// untouched when the answer is false. Both references need a system whose datum can be read.
bool Joins(IGeoTransformation* transformation, ISpatialReference* from, ISpatialReference* to, bool* forward) {
  if (!transformation) return false;
  const Transformation& own = Of(transformation);
  const String &fromDatum = geo::SystemOf(from)->datum, &toDatum = geo::SystemOf(to)->datum;
  const bool ahead = own.fromDatum == fromDatum && own.toDatum == toDatum;
  if (!ahead && (own.fromDatum != toDatum || own.toDatum != fromDatum)) return false;
  if (forward) *forward = ahead;
  return true;
}

void AddTransformation(std::span<const ComPtr<IGeoTransformation>> ofMap, ISpatialReference* data,
                       IGeoTransformation* given, ComPtr<ISpatialReference>* reference) {
  ISpatialReference* const own = *reference;
  // Without two usable references there are no datums to compare, and the reference stays as it
  // is.
  if (!IsUsable(data) || !IsUsable(own)) return;
  const auto joins = [&](IGeoTransformation* transformation) { return Joins(transformation, data, own, nullptr); };
  if (given && !joins(given)) {
    // Between equal references a transformation that does not fit is ignored; between different
    // ones it is an error.
    if (data->IsEqual(own)) return;
    Fail(E_INVALIDARG, Format("The datum transformation '%s' does not lead from '%s' to '%s'.", given->Name(),
                              data->Name(), own->Name()));
  }
  // Only needed when none is given: the given one goes before those of the map, of which the first
  // that joins is taken.
  const auto first = std::ranges::find_if(ofMap, joins);
  if (!given && first == ofMap.end()) return;
  geo::Transformations all = geo::TransformationsOf(own);
  // Added at the end, where StepsBetween looks first, so it prevails over older ones that join the
  // same datums.
  all.push_back(given ? given : first->Get());
  *reference = geo::WithTransformations(own, std::move(all));
}

ComPtr<ISpatialReference> WithTransformationsOf(ISpatialReference* like, ISpatialReference* reference) {
  const geo::Transformations& given = geo::TransformationsOf(like);
  // With nothing to take over, the same object comes back instead of a new reference; null stays
  // null.
  if (given.empty() || !reference || reference == like) return reference;
  return geo::WithTransformations(reference, given);
}

}  // namespace kelvo
