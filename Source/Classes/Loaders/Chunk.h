#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace BrelkEngine::Core {

/// A load flag: leaves out the surfaces of a legacy model file.
inline constexpr int LOAD_SKIP_MESHES = 0x800;

enum ChunkId : int32_t {
    CHUNK_FILE = 1,
    CHUNK_NODE = 2,
    CHUNK_MESH = 3, ///< Read like CHUNK_NODE.
    CHUNK_BONE = 4,
    CHUNK_VERTEX_ARRAY = 5,
    CHUNK_INDEX_ARRAY = 6,
    CHUNK_PROPERTIES = 7,
    CHUNK_ANIMATION_KEYS = 8,
    CHUNK_SURFACE = 10,
};

/// One node of the tree that a legacy model file is. Docs/Loaders.md gives the layout.
struct Chunk {
    ChunkId id = {};
    std::span<const uint8_t> data; ///< Views the file's bytes.
    std::vector<Chunk> children;
};

} // namespace BrelkEngine::Core
