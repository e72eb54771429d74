/*
 * Takes dotted names apart from the right, so that qualifiers which are missing come out empty.
 */
#include "geodatabase/names.h"

#include "base/text.h"

namespace kelvo {
namespace {

// Takes the last part off a dotted name.
String TakeLastPart(std::string_view* name) {
  // The part is copied before the view shrinks. Without a dot the whole name is taken, and the
  // next call gives an empty text.
  const size_t dot = name->rfind('.');
  const bool qualified = dot != std::string_view::npos;
  String part(qualified ? name->substr(dot + 1) : *name);
  *name = name->substr(0, qualified ? dot : 0);
  return part;
}

}  // namespace

// What is left over keeps its dots: a.b.c.d has the table d, the owner c and the database a.b.
TableName SplitTableName(std::string_view name) {
  TableName parts;
  parts.table = TakeLastPart(&name);
  parts.owner = TakeLastPart(&name);
  parts.database = name;
  return parts;
}

ColumnName SplitColumnName(std::string_view name) {
  ColumnName parts;
  parts.column = TakeLastPart(&name);
  parts.table = SplitTableName(name);
  return parts;
}

String NormalName(std::string_view name) { return ToUpper(SplitTableName(name).table); }

String AttachmentTableName(std::string_view table) { return Replace(table, ".", "_") + "_attachments"; }

}  // namespace kelvo
