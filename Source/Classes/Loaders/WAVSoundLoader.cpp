#include "Classes/Loaders/WAVSoundLoader.h"

#include "Classes/Audio/Sound.h"
#include "Classes/Core/Report.h"
#include "Classes/Files/BinaryReader.h"

#include <optional>

namespace BrelkEngine::Core {

namespace {

constexpr int ID_SIZE = 4;
constexpr int CHUNK_HEADER_SIZE = 8;

struct WaveFormat {
    uint16_t encoding;
    uint16_t channels;
    int32_t frequency;
    uint32_t byteRate;
    uint16_t blockAlignment;
    uint16_t bits;
};
static_assert(sizeof(WaveFormat) == 16);

/// In the extended form, the encoding is the start of an identifier further on.
int GetEncoding(MemReader chunk) {
    constexpr int EXTENDED = 0xFFFE, IDENTIFIER_OFFSET = 24;
    const int encoding = chunk.Read<uint16_t>();
    if (encoding != EXTENDED) return encoding;
    chunk.Seek(IDENTIFIER_OFFSET);
    return chunk.Read<uint16_t>();
}

bool IsSupported(const WaveFormat& format, int encoding) {
    constexpr int PLAIN_SAMPLES = 1;
    if (encoding != PLAIN_SAMPLES)
        Print("Error: Unsupported audio encoding " + String(encoding) + ".");
    else if (format.bits != 8 && format.bits != 16)
        Print("Error: Unsupported bit rate " + String(format.bits) + ".");
    else if (format.channels != 1 && format.channels != 2)
        Print("Error: Unsupported number of channels " + String(format.channels) + ".");
    else
        return true;
    return false;
}

/// Chunks should be padded to an even size, but not every writer does it.
void SkipPadding(MemReader& in, uint64_t chunkSize) {
    if (chunkSize % 2 == 1 && !in.Eof() && in.Read<uint8_t>() != 0) in.Seek(in.GetPosition() - 1);
}

bool ReadWave(MemReader& in, Sound& sound) {
    if (in.ReadString(ID_SIZE) != "RIFF") return false;
    in.Skip(sizeof(uint32_t));
    if (in.ReadString(ID_SIZE) != "WAVE") return false;

    WaveFormat format{};
    std::optional<std::span<const uint8_t>> samples;
    while (in.GetRemaining() >= CHUNK_HEADER_SIZE) {
        const std::string id = in.ReadString(ID_SIZE);
        const uint64_t size = in.Read<uint32_t>();
        const auto bytes = in.Bytes(std::min(size, in.GetRemaining()));
        SkipPadding(in, size);
        if (id == "data") samples = bytes;
        if (id != "fmt ") continue;
        format = MemReader(bytes).Read<WaveFormat>();
        if (!IsSupported(format, GetEncoding(MemReader(bytes)))) return false;
    }
    if (!samples) Print("Error: No data chunk found.");
    return samples && sound.Finalize(*CreateStaticBuffer(samples->data(), samples->size()), format.frequency,
                                     format.channels, format.bits);
}

} // namespace

bool WAVSoundLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int) {
    const auto sound = Cast<Sound>(asset);
    if (!sound) return false;
    try {
        BinaryReader in(*stream);
        return ReadWave(in, *sound);
    } catch (const FormatError&) {
        return false;
    }
}

} // namespace BrelkEngine::Core
