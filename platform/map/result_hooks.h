#pragma once

#include <functional>

#include "geodatabase/feature_writers.h"

// Lets a service apply its output rules to what the map service answers.
namespace kelvo {

struct LayerView;

// For rows of one cell, which shows `field`; one without a name was computed. The hook may stay empty. S_FALSE for a
// layer that the extension does not know.
using ResultHookMaker = std::function<HRESULT(int32_t layerId, const Field& field, RowHook* hook)>;

// An extension has its own rules for the values of a layer: their zone, markup, user names. A hosted map service
// follows them, whether the extension forwards a request or a client asks at the map service's own address.
struct IResultRules : IUnknown {
  static constexpr Guid kIids[] = {"3B7C91E4-52AD-4F68-9D07-6E1A84C2F5B3"_guid};

  // The extension takes it back, with an empty one, before it goes.
  virtual void SetResultHooks(ResultHookMaker maker) noexcept = 0;
};

// While this lives, MakeResultHook on this thread asks the maker, which may be empty and must outlive it.
class ResultHookScope {
 public:
  explicit ResultHookScope(const ResultHookMaker& maker);
  ResultHookScope(const ResultHookScope&) = delete;
  ResultHookScope& operator=(const ResultHookScope&) = delete;
  ~ResultHookScope();

 private:
  const ResultHookMaker* m_outer;
};

// For rows whose cells show these fields of the view. Outside a scope it only brings dates into UTC.
HRESULT MakeResultHook(const LayerView& view, std::span<const Field> shown, RowHook* hook);

}  // namespace kelvo
