#include "Classes/Images/Pixmap.h"

#include "Classes/Core/Report.h"
#include "Classes/Images/PixelLayout.h"

#include <array>
#include <cstring>

namespace BrelkEngine {
namespace {

/// The steps from `first` up to, but not including, `last` along a side of a rectangle.
struct Range {
    int64_t first, last;

    /// The steps that stay inside an image of `extent` when the rectangle starts at `offset`.
    Range Within(int64_t offset, int extent) const { return {Max(first, -offset), Min(last, extent - offset)}; }
    int Count() const { return int(Max(last - first, 0)); }
};

uint32_t AverageBytes(uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
    const auto mean = [&](auto channel) { return (channel(a) + channel(b) + channel(c) + channel(d) + 2) / 4; };
    return Rgba(mean(Red), mean(Green), mean(Blue), mean(Alpha));
}

/// Averages two rows of pixels with `CHANNELS` bytes into one of half the width. `bias` is flipped in every byte.
template <int CHANNELS>
void HalveRows(const uint8_t* top, const uint8_t* bottom, uint8_t* target, int width, uint8_t bias) {
    const int step = width > 1 ? CHANNELS : 0; // to the right-hand pixel of a pair
    for (int pixels = Max(width / 2, 1); pixels > 0; --pixels) {
        for (int i = 0; i < CHANNELS; ++i) {
            const auto read = [&](const uint8_t* byte) { return *byte ^ bias; };
            const int sum = read(top + i) + read(top + step + i) + read(bottom + i) + read(bottom + step + i);
            target[i] = uint8_t((sum + 2) / 4 ^ bias);
        }
        top += 2 * CHANNELS;
        bottom += 2 * CHANNELS;
        target += CHANNELS;
    }
}

bool AreMultiples(int step, std::initializer_list<int> values) {
    for (int value : values)
        if (value % step != 0) return false;
    return true;
}

} // namespace

bool Pixmap::Downsample(const std::shared_ptr<Pixmap>& destination) const {
    if (blocksize != 1) return false;
    Assert(destination);
    const auto canHalve = [](int extent) { return extent == 1 || extent % 2 == 0; };
    if (!pixels || !canHalve(size.x) || !canHalve(size.y) || size == iVec2(1)) return false;

    const PixelLayout layout = GetPixelLayout(format);
    const bool inBytes = layout.type == ChannelType::Byte || layout.type == ChannelType::SignedByte;
    if (!inBytes && !layout.HoldsColors()) return false;

    // Flipping the sign bits puts signed bytes in unsigned order.
    const uint32_t bias = layout.type == ChannelType::SignedByte ? Rgba(128, 128, 128, 128) : 0;
    if (inBytes && destination->format == format && destination->size == Max(size / 2, iVec2(1))) {
        constexpr std::array HALVE = {HalveRows<1>, HalveRows<2>, HalveRows<3>, HalveRows<4>};
        destination->InvalidateBitmap();
        const size_t stride = size_t(size.x) * bytesperblock,
                     targetStride = size_t(destination->size.x) * bytesperblock;
        for (int row = 0; row < destination->size.y; ++row) {
            const uint8_t* const top = Data() + 2 * row * stride;
            HALVE[bytesperblock - 1](top, size.y > 1 ? top + stride : top, destination->Data() + row * targetStride,
                                     size.x, uint8_t(bias));
        }
        return true;
    }
    const auto read = [&](int x, int y) { return ReadPixel(x, y) ^ bias; };
    const auto sample = [&](int x, int y) { return Sample(iVec2(x, y)); };
    for (int top = 0; top < size.y; top += 2) {
        const int bottom = Min(top + 1, size.y - 1);
        for (int left = 0; left < size.x; left += 2) {
            const int right = Min(left + 1, size.x - 1);
            if (inBytes)
                destination->WritePixel(
                    left / 2, top / 2,
                    bias ^ AverageBytes(read(left, top), read(right, top), read(left, bottom), read(right, bottom)));
            else
                destination->WritePixel(
                    left / 2, top / 2,
                    (sample(left, top) + sample(right, top) + sample(left, bottom) + sample(right, bottom)) / 4);
        }
    }
    return true;
}

std::shared_ptr<Pixmap> Pixmap::Resize(int width, int height) const {
    if (!pixels) return nullptr;
    if (size == iVec2(width, height)) return Clone();
    if (blocksize != 1) {
        const auto decoded = Convert(GetDecompressedFormat(format));
        const auto resized = decoded ? decoded->Resize(width, height) : nullptr;
        return resized ? resized->Convert(format) : nullptr;
    }

    auto result = CreateUnfilledPixmap({width, height}, format);
    if (!result) return nullptr;
    const bool isHalf = int64_t(width) * 2 == size.x && int64_t(height) * 2 == size.y;
    const bool filled = isHalf ? Downsample(result) : StretchRect(0, 0, size.x, size.y, result, 0, 0, width, height);
    return filled ? result : nullptr;
}

bool Pixmap::StretchRect(int x, int y, int width, int height, const std::shared_ptr<Pixmap>& destination, int dx,
                         int dy, int dwidth, int dheight) const {
    const auto canFilter = [](const Pixmap& pixmap) {
        return pixmap.pixels && GetPixelLayout(pixmap.format).HoldsColors();
    };
    if (!destination || !canFilter(*this) || !canFilter(*destination)) return false;

    const Range sourceColumns = Range{0, width}.Within(x, size.x), sourceRows = Range{0, height}.Within(y, size.y);
    const Range columns = Range{0, dwidth}.Within(dx, destination->size.x);
    const Range rows = Range{0, dheight}.Within(dy, destination->size.y);
    if (!sourceColumns.Count() || !sourceRows.Count() || !columns.Count() || !rows.Count()) return false;

    for (int64_t row = rows.first; row < rows.last; ++row) {
        const double v = (y + sourceRows.first + (row + 0.5) / dheight * sourceRows.Count()) / size.y;
        for (int64_t column = columns.first; column < columns.last; ++column) {
            const double u = (x + sourceColumns.first + (column + 0.5) / dwidth * sourceColumns.Count()) / size.x;
            destination->WritePixel(int(dx + column), int(dy + row), Sample(float(u), float(v)));
        }
    }
    return true;
}

bool Pixmap::CopyRect(int x, int y, int width, int height, const std::shared_ptr<Pixmap>& destination, int dx,
                      int dy) const {
    if (!pixels || !destination || !destination->pixels || destination->format != format || IsBC6HOrBC7(format))
        return false;
    if (!AreMultiples(blocksize, {x, y, width, height, dx, dy})) return false;

    const iVec2 from = iVec2(x, y) / blocksize, to = iVec2(dx, dy) / blocksize;
    const Range columns = Range{0, width / blocksize}.Within(from.x, blocks.x).Within(to.x, destination->blocks.x);
    const Range rows = Range{0, height / blocksize}.Within(from.y, blocks.y).Within(to.y, destination->blocks.y);
    if (!columns.Count() || !rows.Count()) return false;

    // A copy downwards within one image starts at the bottom, so that it reads each row before overwriting it.
    const bool bottomFirst = destination->pixels == pixels && dy > y;
    for (int i = 0; i < rows.Count(); ++i) {
        const int64_t row = bottomFirst ? rows.last - 1 - i : rows.first + i;
        std::memmove(destination->PixelAddress(int(to.x + columns.first), int(to.y + row)),
                     PixelAddress(int(from.x + columns.first), int(from.y + row)),
                     size_t(columns.Count()) * bytesperblock);
    }
    return true;
}

std::shared_ptr<Pixmap> Pixmap::ExtractRect(int x, int y, int width, int height) const {
    if (x < 0 || y < 0 || width > size.x - x || height > size.y - y) return nullptr;
    auto result = CreatePixmap(width, height, format);
    return CopyRect(x, y, width, height, result, 0, 0) ? result : nullptr;
}

} // namespace BrelkEngine
