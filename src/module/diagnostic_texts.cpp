#include "module/diagnostic_texts.h"

#include "base/errors.h"
#include "base/text.h"
#include "base/time.h"
#include "geometry/reference.h"
#include "geometry/shape.h"
#include "json/code_table.h"
#include "module/log.h"

namespace orvane {
namespace {

constexpr CodeText kResultNames[] = {
    {S_OK, "S_OK"},
    {S_FALSE, "S_FALSE"},
    {E_FAIL, "E_FAIL"},
    {E_POINTER, "E_POINTER"},
    {E_VERSION_REDEFINED, "FDO_E_VERSION_REDEFINED"},
    {E_VERSION_NAME, "FDO_E_VERSION_BAD_NAME"},
    {E_NOT_EDITING, "FDO_E_NOT_EDITING"},
    {E_VERSION_EDITED, "FDO_E_VERSION_BEING_EDITED"},
    {E_VERSION_RECONCILED, "FDO_E_VERSION_BEING_RECONCILED"},
    {E_DATA_LOCKED, "FDO_E_SE_LOCK_CONFLICT"},
    {E_DATABASE, "FDO_E_SE_DB_IO_ERROR"},
};

}  // namespace

String TimeZoneToString(ITimeReference* reference) {
  if (!reference) return {};
  String id, standardName, text;
  bool daylightSaving = false, adjustmentRules = false;
  Ignore(reference->GetZoneName(&id));
  Ignore(reference->GetStandardName(&standardName));
  Ignore(reference->GetRespectsDaylightSavingTime(&daylightSaving));
  Ignore(reference->GetRespectsDynamicAdjustmentRules(&adjustmentRules));
  if (!id.empty()) text += Format("Timezone [Windows Id]: %s, ", id);
  if (!standardName.empty()) text += Format("Timezone [Standard Name]: %s, ", standardName);
  return text + Format("RespectsDaylightSavingTime: %s, RespectsDynamicAdjustmentRules: %s", BoolText(daylightSaving),
                       BoolText(adjustmentRules));
}

String ExtentToString(const Envelope& extent) {
  String text = Format("[xMin: %f, yMin=%f, xMax=%f, yMax=%f", extent.xMin, extent.yMin, extent.xMax, extent.yMax);
  if (extent.reference) text += Format(", fCode: %d, name: %s", extent.reference->Code(), extent.reference->Name());
  return text + "]";
}

String HResultToString(HRESULT code) {
  const std::string_view name = TextOf(kResultNames, code);
  return (name.empty() ? Format("HRESULT = %d", code) : String(name)) + ". " + ErrorText(code);
}

}  // namespace orvane
