#include "Classes/Loaders/MDLModelLoader.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/BinaryReader.h"
#include "Classes/Loaders/Chunk.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Classes/Models/ModelBase.h"

namespace BrelkEngine::Core {

namespace {

constexpr std::string_view SIGNATURE("\1\0\0\0", 4); // CHUNK_FILE
constexpr uint64_t MIN_FILE_SIZE = 6;

struct ChunkHeader {
    ChunkId id;
    int32_t childCount;
    int32_t size;
};

Chunk ReadChunkTree(MemReader& in, int depth) {
    MemReader::CheckNesting(depth);
    const auto header = in.Read<ChunkHeader>();
    Chunk chunk{header.id, in.Bytes(header.size), {}};
    for (int i = 0; i < header.childCount; ++i) chunk.children.push_back(ReadChunkTree(in, depth + 1));
    return chunk;
}

} // namespace

bool MDLModelLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) {
    const auto model = asset->As<ModelBase>();
    Assert(model);
    if (stream->GetSize() < MIN_FILE_SIZE || !HasSignature(*stream, SIGNATURE)) return false;
    return ReadOrReport(*stream, flags, [&] {
        BinaryReader in(*stream);
        return model->ReadChunk(ReadChunkTree(in, 0), stream->GetPath(), flags);
    });
}

} // namespace BrelkEngine::Core
