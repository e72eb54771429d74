#include "geodatabase/schema/packed_tree.h"

#include <sqlite3.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <span>
#include <vector>

#include "base/text.h"
#include "geometry/stored.h"

namespace kelvo::schema {
namespace {

// In the file a node begins with the depth of the tree, which only the root has, and its count of cells. A cell is an
// id, of a row or of a node below, and its box in floats. All big-endian.
constexpr int64_t kNodeHead = 4, kIdSize = 8, kSideSize = 4;
constexpr int64_t kRoot = 1;

struct TreeCell {
  int64_t id;
  std::array<float, 6> box;  // the last two are of a tree that knows times
};

void AppendBigEndian(uint64_t number, int bytes, String* out) {
  while (bytes-- > 0) *out += static_cast<char>(number >> 8 * bytes);
}

// The box in floats must hold that in doubles.
float RoundOutwards(double side, bool isUpper) {
  constexpr float kFar = std::numeric_limits<float>::infinity();
  const auto rounded = static_cast<float>(side);
  if (isUpper) return rounded < side ? std::nextafter(rounded, kFar) : rounded;
  return rounded > side ? std::nextafter(rounded, -kFar) : rounded;
}

class TreePacker {
 public:
  TreePacker(SqliteConnection& connection, const String& tree, size_t sides)
      : m_connection(connection),
        m_tree(tree),
        m_sides(sides),
        m_nodeSize(QueryNumber(connection, Format("SELECT length(data) FROM %s WHERE nodeno = 1", Table("_node")))),
        // A quarter stays free, or the next edits would split every node that they meet.
        m_cellsOfNode((m_nodeSize - kNodeHead) / CellSize() * 3 / 4),
        m_write(connection, Format("REPLACE INTO %s(nodeno, data) VALUES(?, ?)", Table("_node"))) {
    if (m_cellsOfNode < 2) Fail(E_DATABASE, Format("The index %s has no root.", tree));
  }

  void Pack(std::vector<TreeCell> cells) {
    m_connection.Execute(Format("DELETE FROM %s WHERE nodeno > 1; DELETE FROM %s; DELETE FROM %s", Table("_node"),
                                Table("_rowid"), Table("_parent")));
    int depth = 0;
    for (; std::ssize(cells) > m_cellsOfNode; ++depth) {
      cells = MakeNodes(cells);
      WritePlaces(depth);
    }
    WriteNode(kRoot, depth, cells);
    WritePlaces(depth);
  }

 private:
  String Table(std::string_view suffix) const { return QuoteName(m_tree + String(suffix)); }
  int64_t CellSize() const { return kIdSize + kSideSize * static_cast<int64_t>(m_sides); }

  // Gives the cells for the nodes above.
  std::vector<TreeCell> MakeNodes(std::span<TreeCell> cells) {
    std::vector<TreeCell> above;
    Cut(cells, (std::ssize(cells) + m_cellsOfNode - 1) / m_cellsOfNode, 0, &above);
    return above;
  }

  // Cuts the map into columns, each of them into fields, and these by time if the tree knows it, until a piece is one
  // node. All have about as many cells.
  void Cut(std::span<TreeCell> cells, int64_t nodes, size_t side, std::vector<TreeCell>* above) {
    if (nodes == 1) return above->push_back(WriteNode(++m_lastNode, 0, cells));
    std::ranges::sort(cells, {}, [side](const TreeCell& cell) { return cell.box[side]; });
    const size_t cutsLeft = (m_sides - side) / 2;
    const auto pieces = cutsLeft == 1 ? nodes : static_cast<int64_t>(std::ceil(std::pow(nodes, 1. / cutsLeft)));
    const int64_t count = std::ssize(cells);
    for (int64_t piece = 0; piece < pieces; ++piece) {
      const int64_t first = nodes * piece / pieces, end = nodes * (piece + 1) / pieces;
      Cut(cells.subspan(count * first / nodes, count * end / nodes - count * first / nodes), end - first, side + 2,
          above);
    }
  }

  TreeCell WriteNode(int64_t number, int depth, std::span<const TreeCell> cells) {
    TreeCell whole{number, cells.empty() ? std::array<float, 6>() : cells[0].box};
    String data;
    AppendBigEndian(depth, 2, &data);
    AppendBigEndian(cells.size(), 2, &data);
    for (const TreeCell& cell : cells) {
      AppendBigEndian(cell.id, kIdSize, &data);
      for (size_t side = 0; side < m_sides; ++side) {
        AppendBigEndian(std::bit_cast<uint32_t>(cell.box[side]), kSideSize, &data);
        whole.box[side] =
            side % 2 ? std::max(whole.box[side], cell.box[side]) : std::min(whole.box[side], cell.box[side]);
      }
      m_places.emplace_back(cell.id, number);
    }
    data.resize(m_nodeSize);
    m_write.Run(number, SqliteBlob{data});
    return whole;
  }

  // In the order of the ids, which SQLite appends.
  void WritePlaces(int depth) {
    std::ranges::sort(m_places);
    SqliteStatement enter(m_connection,
                          Format("INSERT INTO %s VALUES(?, ?)", Table(depth == 0 ? "_rowid" : "_parent")));
    for (const auto& [id, node] : m_places) enter.Run(id, node);
    m_places.clear();
  }

  SqliteConnection& m_connection;
  const String m_tree;
  const size_t m_sides;
  const int64_t m_nodeSize, m_cellsOfNode;
  SqliteStatement m_write;
  int64_t m_lastNode = kRoot;
  std::vector<std::pair<int64_t, int64_t>> m_places;  // of the last level: each id with its node
};

}  // namespace

void FillTree(SqliteConnection& connection, const String& tree, std::string_view sql) {
  std::vector<TreeCell> cells;
  SqliteStatement row(connection, sql);
  const bool hasTimes = sqlite3_column_count(row.Handle()) > 2;
  while (row.Next()) {
    const Envelope box = TryStoredEnvelope(row.Blob(1)).value_or(Envelope());
    if (box.IsEmpty()) continue;
    cells.push_back({row.Integer(0),
                     {RoundOutwards(box.xMin, false), RoundOutwards(box.xMax, true), RoundOutwards(box.yMin, false),
                      RoundOutwards(box.yMax, true)}});
    if (!hasTimes) continue;
    cells.back().box[4] = RoundOutwards(static_cast<double>(row.Integer(2)), false);
    cells.back().box[5] = RoundOutwards(static_cast<double>(row.Integer(3)), true);
  }
  // Others may write while it reads.
  SqliteTransaction whole(connection);
  TreePacker(connection, tree, hasTimes ? 6 : 4).Pack(std::move(cells));
  whole.Commit();
}

}  // namespace kelvo::schema
