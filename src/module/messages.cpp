/*
 * Finds a message's format text by its id, in a table built from included rows.
 */
#include "module/messages.h"

#include "json/code_table.h"

namespace orvane {

namespace {

constexpr CodeText kMessages[] = {
#include "module/message_rows.inc"
};

}  // namespace

std::string_view MessageFormat(Msg id) noexcept { return TextOf(kMessages, static_cast<int32_t>(id)); }

}  // namespace orvane
