#include "Classes/Images/Pixmap.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Images/PixelLayout.h"
#include "PluginSDK/HalfFloat.h"

#include <cstring>

namespace BrelkEngine {
namespace {

constexpr auto WRITE_OUT_OF_BOUNDS = "Write pixel out of bounds.";

void RequireColorWord(int bytesPerBlock) {
    Assert(bytesPerBlock <= int(sizeof(uint32_t)), "Bytes per block must be four or less.");
}

template <class Stored>
Stored RoundTo(float value) {
    return SaturateCast<Stored>(std::round(value));
}

template <class Stored, class Decode>
Vec4 LoadChannels(const uint8_t* address, int channels, float missingAlpha, Decode decode) {
    Stored stored[4];
    std::memcpy(stored, address, channels * sizeof(Stored));
    Vec4 color(0, 0, 0, missingAlpha);
    for (int i = 0; i < channels; ++i) color[i] = decode(stored[i]);
    return color;
}

template <class Encode>
void StoreChannels(uint8_t* address, int channels, const Vec4& color, Encode encode) {
    const decltype(encode(0.0f)) stored[] = {encode(color.x), encode(color.y), encode(color.z), encode(color.w)};
    std::memcpy(address, stored, channels * sizeof stored[0]);
}

void RepeatFirstPixel(const Pixmap& pixmap) {
    uint8_t* bytes = pixmap.Data();
    const uint64_t total = TextureMemorySize(pixmap.size.x, pixmap.size.y, 1, pixmap.format);
    for (uint64_t done = pixmap.bytesperblock; done < total; done *= 2)
        std::memcpy(bytes + done, bytes, Min(done, total - done));
}

} // namespace

bool Pixmap::Contains(int x, int y) const {
    return x >= 0 && y >= 0 && x < size.x && y < size.y;
}

uint8_t* Pixmap::PixelAddress(int x, int y) const {
    return Data() + (size_t(y) * blocks.x + x) * bytesperblock;
}

uint32_t Pixmap::ReadPixel(int x, int y) const {
    if (!pixels) return 0;
    Assert(Contains(x, y), "Read pixel out of bounds.");
    RequireColorWord(bytesperblock);

    const bool isOneShort = bytesperblock == 2 && GetPixelLayout(format).channels == 1;
    uint32_t word = isOneShort ? 0 : Rgba(0, 0, 0, 255);
    std::memcpy(&word, PixelAddress(x, y), bytesperblock);
    return format == TEXTURE_R16_SFLOAT ? std::bit_cast<uint32_t>(HalfToFloat(uint16_t(word))) : word;
}

void Pixmap::WritePixel(int x, int y, uint32_t color) {
    Assert(Contains(x, y), WRITE_OUT_OF_BOUNDS);
    if (!pixels || IsBC6HOrBC7(format)) return;
    RequireColorWord(bytesperblock);
    InvalidateBitmap();
    std::memcpy(PixelAddress(x, y), &color, bytesperblock);
}

void Pixmap::WritePixel(int x, int y, const Vec4& color) {
    if (!pixels || blocksize != 1) return;
    Assert(Contains(x, y), WRITE_OUT_OF_BOUNDS);
    InvalidateBitmap();

    const auto [bytes, type, channels] = GetPixelLayout(format);
    uint8_t* address = PixelAddress(x, y);
    switch (type) {
    case ChannelType::Byte: return StoreChannels(address, channels, color * 255, RoundTo<uint8_t>);
    case ChannelType::Short: return StoreChannels(address, channels, color, RoundTo<uint16_t>);
    case ChannelType::Half: return StoreChannels(address, channels, color, FloatToHalf);
    case ChannelType::Unsigned: return StoreChannels(address, channels, color, RoundTo<uint32_t>);
    case ChannelType::Signed: return StoreChannels(address, channels, color, RoundTo<int32_t>);
    case ChannelType::Float: return StoreChannels(address, channels, color, [](float value) { return value; });
    default: return;
    }
}

void Pixmap::Fill(uint32_t color) {
    if (!pixels || IsBC6HOrBC7(format)) return;
    WritePixel(0, 0, color);
    RepeatFirstPixel(*this);
}

void Pixmap::Fill(const Vec4& color) {
    if (!pixels || blocksize != 1) return;
    if (color == Vec4(0)) {
        InvalidateBitmap();
        pixels->Clear();
    } else if (GetPixelLayout(format).HoldsColors()) {
        WritePixel(0, 0, color);
        RepeatFirstPixel(*this);
    }
}

Vec4 Pixmap::Sample(const iVec2& coordinates) const {
    if (!pixels || blocksize != 1) return {};
    const uint8_t* address = PixelAddress(Clamp(coordinates.x, 0, size.x - 1), Clamp(coordinates.y, 0, size.y - 1));
    const auto [bytes, type, channels] = GetPixelLayout(format);
    const auto plain = [](auto value) { return float(value); };
    switch (type) {
    case ChannelType::Byte:
        return LoadChannels<uint8_t>(address, channels, 1, [](uint8_t value) { return value / 255.0f; });
    case ChannelType::Short:
    case ChannelType::NormalizedShort: return LoadChannels<uint16_t>(address, channels, 0, plain);
    case ChannelType::Half: return LoadChannels<uint16_t>(address, channels, 1, HalfToFloat);
    case ChannelType::Unsigned: return LoadChannels<uint32_t>(address, channels, 0, plain);
    case ChannelType::Signed: return LoadChannels<int32_t>(address, channels, 0, plain);
    case ChannelType::Float: return LoadChannels<float>(address, channels, 1, plain);
    default: Warn("Pixmap::Sample encountered unknow format " + WString(int(format)) + "."); return {0, 0, 0, 1};
    }
}

Vec4 Pixmap::Sample(float u, float v) const {
    const float x = Clamp(size.x * u - 0.5f, 0, size.x - 1), y = Clamp(size.y * v - 0.5f, 0, size.y - 1);
    const int left = Floor(x), right = Ceil(x), top = Floor(y), bottom = Ceil(y);
    const auto sampleRow = [&](int row) { return Mix(Sample(iVec2(left, row)), Sample(iVec2(right, row)), x - left); };
    return Mix(sampleRow(top), sampleRow(bottom), y - top);
}

Vec4 Pixmap::Sample(const Vec2& coordinates) const {
    return Sample(coordinates.x, coordinates.y);
}

} // namespace BrelkEngine
