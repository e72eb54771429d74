/*
 * Writes a shapefile row by row through shapelib. The constructor of Files creates the table and,
 * if there is a field of shapes, the files for those; Write then appends one record to each, so
 * that the nth shape belongs to the nth row. Records are spelt by SpellRecord, and shapes are read
 * into buffers that serve every row. Errors of buffered output may show only when the files are
 * closed, which is why hooks note them and Close reports them.
 */
#include <shapefil.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdio>

#include "base/text.h"
#include "com/stream.h"
#include "geodatabase/shapefile.h"
#include "geodatabase/shapefile/records.h"
#include "geometry/plain_shape.h"

namespace kelvo {
namespace {

constexpr uint64_t kLargestFile = INT32_MAX;
// The format takes every measure below -1e38 for none.
constexpr double kNoMeasure = -1e39;

struct Kind {
  GeometryType type;
  int plain, withM, withZ;
};

// A multipatch has one type in the format, whatever ordinates it has.
constexpr Kind kKinds[] = {{GeometryType::Point, SHPT_POINT, SHPT_POINTM, SHPT_POINTZ},
                           {GeometryType::Multipoint, SHPT_MULTIPOINT, SHPT_MULTIPOINTM, SHPT_MULTIPOINTZ},
                           {GeometryType::Polyline, SHPT_ARC, SHPT_ARCM, SHPT_ARCZ},
                           {GeometryType::Polygon, SHPT_POLYGON, SHPT_POLYGONM, SHPT_POLYGONZ},
                           {GeometryType::MultiPatch, SHPT_MULTIPATCH, SHPT_MULTIPATCH, SHPT_MULTIPATCH}};

// A file of points takes whatever has a single vertex, as a multipoint of one; a file of
// multipoints also takes points.
bool Fits(const Shape& shape, GeometryType type) {
  if (type == GeometryType::Point) return shape.VertexCount() == 1;
  return shape.type == type || (type == GeometryType::Multipoint && shape.type == GeometryType::Point);
}

// The closing calls of shapelib answer nothing, and its hooks take no argument of ours: a full disk shows only here.
thread_local int t_fileError = 0;

int CloseAndNote(SAFile handle) {
  auto* const file = reinterpret_cast<FILE*>(handle);
  // Asked before fclose, after which the handle is gone. An earlier failed write counts even if
  // the closing itself succeeds; its errno is lost by then, so EIO stands for it.
  const bool hadFailed = std::ferror(file);
  const int result = std::fclose(file);
  if (result != 0 || hadFailed) t_fileError = result != 0 ? errno : EIO;
  return result;
}

// shapelib seeks before every record, which would empty the buffer each time.
SAOffset SeekIfElsewhere(SAFile handle, SAOffset offset, int whence) {
  auto* const file = reinterpret_cast<FILE*>(handle);
  const auto place = static_cast<long>(offset);
  return whence == SEEK_SET && std::ftell(file) == place ? 0 : std::fseek(file, place, whence);
}

SAHooks Hooks() {
  SAHooks hooks;
  SASetupDefaultHooks(&hooks);
  hooks.FSeek = SeekIfElsewhere;
  hooks.FClose = CloseAndNote;
  // Keeps shapelib from printing its messages. Failures are seen by the results of its calls.
  hooks.Error = [](const char*) {};
  return hooks;
}

}  // namespace

class ShapefileWriter::Files {
 public:
  Files(path file, const Fields& fields, ISpatialReference* reference, std::shared_ptr<const Projector> projector)
      : m_file(std::move(file)), m_projector(std::move(projector)) {
    CreateTable(fields);
    CreateShapes(fields, reference);
  }

  bool Write(const Cell* row) {
    // Spelt before anything is written, so that a number which does not fit fails while both files
    // still have equally many records.
    const bool isWhole = shapefile::SpellRecord(m_columns, row, &m_record);
    if (m_shapes) WriteShape(row[m_shapePosition].View());
    // An index equal to the number of records appends one, and nRecords has grown when the call
    // returns.
    if (!DBFWriteTuple(m_table.get(), m_table->nRecords, m_record.data())) FailToWrite();
    // Worked out from the counts, since part of the file may still be in the buffer. The size of a
    // record includes its mark.
    const uint64_t tableSize = m_table->nHeaderLength + m_record.size() * m_table->nRecords;
    if (std::max<uint64_t>(tableSize, m_shapes ? m_shapes->nFileSize : 0) > kLargestFile)
      Fail(E_INVALIDARG, Format("A shapefile holds at most 2 GB, which is reached after %d rows.", m_table->nRecords));
    return isWhole;
  }

  void Close() {
    // An error noted for another file on this thread must not be taken for one of ours. The resets
    // run CloseAndNote for each file. Afterwards there is no table, so Write must not follow; a
    // second Close finds nothing to do.
    t_fileError = 0;
    m_shapes.reset();
    m_table.reset();
    if (t_fileError != 0) Fail(FileFailure(t_fileError, m_file.native()));
  }

 private:
  path With(const char* extension) const { return path(m_file).replace_extension(extension); }
  [[noreturn]] void FailToWrite() const { Fail(FileFailure(errno ? errno : EIO, m_file.native())); }

  void CreateTable(const Fields& fields) {
    // Comes before the file is created: too many columns fail without leaving one behind.
    m_columns = shapefile::ColumnsOf(fields);
    SAHooks hooks = Hooks();
    m_table.reset(DBFCreateLL(With(".dbf").c_str(), nullptr, &hooks));
    if (!m_table) FailToWrite();
    // Else it writes the mark behind every record and seeks back over it.
    DBFSetWriteEndOfFileChar(m_table.get(), false);
    for (const auto& [position, name, type, width, decimals] : m_columns) {
      if (DBFAddNativeFieldType(m_table.get(), name.c_str(), type, width, decimals) < 0) FailToWrite();
    }
    WriteWholeFile(With(".cpg"), "UTF-8");
  }

  void CreateShapes(const Fields& fields, ISpatialReference* reference) {
    m_shapePosition = fields.FindType(FieldType::Geometry);
    if (m_shapePosition < 0) return;
    m_shapeField = fields[m_shapePosition];
    m_shape.reference = reference;
    const Kind* kind = std::ranges::find(kKinds, m_shapeField.geometryType, &Kind::type);
    if (kind == std::end(kKinds)) Fail(E_FAIL, "A shapefile holds shapes of one kind only.");
    // Z goes before M, as the types with Z have room for measures too.
    m_kind = m_shapeField.hasZ ? kind->withZ : m_shapeField.hasM ? kind->withM : kind->plain;
    SAHooks hooks = Hooks();
    m_shapes.reset(SHPCreateLL(With(".shp").c_str(), m_kind, &hooks));
    if (!m_shapes) FailToWrite();
    // Without a usable reference there is no ".prj".
    if (IsUsable(reference)) WriteWholeFile(With(".prj"), Wkt1Definition(reference));
  }

  void WriteShape(std::string_view stored) {
    ReadPlainShape(stored, m_projector.get(), &m_shape);
    if (!m_shape.IsEmpty() && !Fits(m_shape, m_shapeField.geometryType)) {
      Fail(E_FAIL, Format("A shapefile holds shapes of one kind only: %s among %s.", TypeText(m_shape.type),
                          TypeText(m_shapeField.geometryType)));
    }
    TakeApart();
    // An empty shape is written as a null shape rather than left out, or all later shapes would
    // belong to the wrong rows. The first -1 gives the object no number yet, the one in
    // SHPWriteObject appends it. Null for the measures says that there are none, even where the
    // type has room for them.
    const std::unique_ptr<SHPObject, decltype(&SHPDestroyObject)> object(
        SHPCreateObject(m_shape.IsEmpty() ? SHPT_NULL : m_kind, -1, static_cast<int>(m_starts.size()), m_starts.data(),
                        m_partKinds.data(), static_cast<int>(m_x.size()), m_x.data(), m_y.data(), m_z.data(),
                        m_shapeField.hasM ? m_m.data() : nullptr),
        SHPDestroyObject);
    if (SHPWriteObject(m_shapes.get(), -1, object.get()) < 0) FailToWrite();
  }

  // Outer rings run clockwise in a shapefile, or readers take the hole for the polygon.
  void TakeApart() {
    for (std::vector<double>* ordinates : {&m_x, &m_y, &m_z, &m_m}) ordinates->clear();
    m_starts.clear();
    m_partKinds.clear();
    for (size_t part = 0; part < m_shape.PartCount(); ++part) {
      const size_t begin = m_shape.PartBegin(part), end = m_shape.parts[part].end;
      const PartKind kind = m_shape.parts[part].kind;
      m_starts.push_back(static_cast<int>(begin));
      m_partKinds.push_back(kind == PartKind::hole ? SHPP_INNERRING : SHPP_OUTERRING);
      // Paths keep their order, rings are turned round: a ring from 4 to 9 is read as 8, 7, 6, 5,
      // 4. Outer rings and holes are both turned, so they still run against each other.
      for (size_t i = begin; i < end; ++i) Add(m_shape.VertexAt(kind == PartKind::path ? i : end - 1 - (i - begin)));
    }
  }

  void Add(const Vertex& vertex) {
    m_x.push_back(vertex.x);
    m_y.push_back(vertex.y);
    // The format has no mark for a missing height, so 0 stands in, whereas a missing measure has
    // one.
    m_z.push_back(std::isnan(vertex.z) ? 0 : vertex.z);
    m_m.push_back(std::isnan(vertex.m) ? kNoMeasure : vertex.m);
  }

  path m_file;
  std::shared_ptr<const Projector> m_projector;
  std::unique_ptr<DBFInfo, decltype(&DBFClose)> m_table{nullptr, DBFClose};
  std::vector<shapefile::Column> m_columns;
  String m_record;

  // Null for a table without shapes, and after Close.
  std::unique_ptr<SHPInfo, decltype(&SHPClose)> m_shapes{nullptr, SHPClose};
  int m_shapePosition = -1, m_kind = SHPT_NULL;
  Field m_shapeField;
  Shape m_shape;
  std::vector<int> m_starts, m_partKinds;
  std::vector<double> m_x, m_y, m_z, m_m;
};

ShapefileWriter::ShapefileWriter(const path& file, const Fields& fields, ISpatialReference* reference,
                                 std::shared_ptr<const Projector> projector)
    : m_files(std::make_unique<Files>(file, fields, reference, std::move(projector))) {}

// Here rather than in the header, where Files is incomplete and unique_ptr could not delete it.
ShapefileWriter::~ShapefileWriter() = default;

bool ShapefileWriter::Write(const Cell* row) { return m_files->Write(row); }

void ShapefileWriter::Close() { m_files->Close(); }

}  // namespace kelvo
