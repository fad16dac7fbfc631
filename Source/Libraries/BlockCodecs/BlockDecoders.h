#pragma once

#include <cstdint>

// Each decoder reads rows of 4 x 4 blocks and writes exactly width x height pixels of four bytes.

namespace BrelkEngine {

/// RGBA. The fourth index of a three-colour block gives black, which is transparent in the formats with alpha.
void DecodeBC1(int width, int height, const uint8_t* blocks, uint8_t* pixels, bool hasAlpha = false);

/// In the order that SetBC2ChannelOrder chose.
void DecodeBC2(int width, int height, const uint8_t* blocks, uint8_t* pixels);

/// RGBA.
void DecodeBC3(int width, int height, const uint8_t* blocks, uint8_t* pixels);

/// Opaque grey, for `count` images that follow each other. The signed form maps -1..1 to 0..255.
void DecodeBC4(const uint8_t* blocks, uint8_t* pixels, int width, int height, int count = 1);
void DecodeBC4Signed(const uint8_t* blocks, uint8_t* pixels, int width, int height, int count = 1);

/// Red, green, 0, 255, for `count` images that follow each other. The signed form maps -1..1 to 0..255.
void DecodeBC5(const uint8_t* blocks, uint8_t* pixels, int width, int height, int count = 1);
void DecodeBC5Signed(const uint8_t* blocks, uint8_t* pixels, int width, int height, int count = 1);

enum BC2ChannelOrder : int { BC2_BGRA, BC2_RGBA, BC2_ARGB, BC2_ABGR };

/// Chooses the byte order of DecodeBC2 on the calling thread. Any other number means BC2_BGRA, the default.
void SetBC2ChannelOrder(int order);

} // namespace BrelkEngine
