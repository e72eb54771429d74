#pragma once

#include "base/text.h"

// Small models. In them y is up and z points south.
namespace kelvo::test {

// From 1 to 5 m east, from 2 to 8 m north, and 3 m high.
inline constexpr char kShed[] =
    "mtllib shed.mtl\nusemtl wall\nv 1 0 -2\nv 5 0 -2\nv 5 0 -8\nv 1 3 -8\nvt 0 0\n"
    "f 1/1 2/1 3/1\nf 1/1 3/1 4/1\n";
inline constexpr char kShedMaterials[] = "newmtl wall\nKd 1 0 0\nmap_Kd C:\\pictures\\Wall.png\n";
inline constexpr char kWallPicture[] = "\x89PNG the bricks of the wall";
// One metre each way.
inline constexpr char kTent[] = "v 0 0 0\nv 1 0 0\nv 0 1 -1\nf 1 2 3\n";

// Its node holds itself, which overflows the reader's stack.
inline constexpr char kEndlessCollada[] =
    R"(<COLLADA version="1.4.1"><library_visual_scenes><visual_scene id="s"><node id="n"><instance_node url="#n"/>)"
    R"(</node></visual_scene></library_visual_scenes><scene><instance_visual_scene url="#s"/></scene></COLLADA>)";

// Each level holds the one below it twice.
inline String DoublingCollada(int levels) {
  String nodes = R"(<node id="n0"/>)";
  for (int i = 1; i <= levels; ++i) {
    nodes += Format(R"(<node id="n%d"><instance_node url="#n%d"/><instance_node url="#n%d"/></node>)", i, i - 1, i - 1);
  }
  return Format(R"(<COLLADA version="1.4.1"><library_nodes>%s</library_nodes><library_visual_scenes>
      <visual_scene id="s"><node><instance_node url="#n%d"/></node></visual_scene></library_visual_scenes>
      <scene><instance_visual_scene url="#s"/></scene></COLLADA>)",
                nodes, levels);
}

// A triangle whose 36 bytes are those of that file.
inline String GltfNaming(std::string_view file) {
  return Format(R"({"asset": {"version": "2.0"}, "scene": 0, "scenes": [{"nodes": [0]}],
      "nodes": [{"mesh": 0, "translation": [10, 0, 0]}], "meshes": [{"primitives": [{"attributes": {"POSITION": 0}}]}],
      "accessors": [{"bufferView": 0, "componentType": 5126, "count": 3, "type": "VEC3"}],
      "bufferViews": [{"buffer": 0, "byteLength": 36}], "buffers": [{"uri": "%s", "byteLength": 36}]})",
                file);
}

}  // namespace kelvo::test
