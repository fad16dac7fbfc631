#include "Plugins/FITextureLoader/Codecs.h"

#include <cstdio>
#include <jpeglib.h>
#include <vector>

// Needs the settings that jpeglib.h brings.
#include <jerror.h>

namespace BrelkEngine::FITextureLoader {
namespace {

constexpr int QUALITY = 92;

constexpr int RGB_BYTES = 3;
constexpr int CMYK_BYTES = 4;

/// Every block of 8 x 8 pixels takes at least one bit.
constexpr int MAX_PIXELS_PER_BYTE = 8 * 64;

/// Turns the library's errors into exceptions, and with them the warnings after which it would invent pixels.
struct ErrorHandler : jpeg_error_mgr {
    ErrorHandler() {
        jpeg_std_error(this);
        error_exit = [](j_common_ptr) { throw FormatError("invalid JPEG data"); };
        emit_message = [](j_common_ptr codec, int) {
            if (codec->err->msg_code == JWRN_JPEG_EOF || codec->err->msg_code == JWRN_HIT_MARKER)
                throw FormatError("the JPEG data ends early");
        };
    }
};

struct Decoder : jpeg_decompress_struct {
    Decoder() {
        err = &errors;
        jpeg_create_decompress(this);
    }
    ~Decoder() { jpeg_destroy_decompress(this); }

    ErrorHandler errors;
};

/// Writes to a MemWriter through a small buffer.
struct Encoder : jpeg_compress_struct {
    explicit Encoder(MemWriter& file) : file(file) {
        err = &errors;
        jpeg_create_compress(this);
        output.init_destination = [](j_compress_ptr self) { static_cast<Encoder*>(self)->Flush(0); };
        output.empty_output_buffer = [](j_compress_ptr self) -> boolean {
            static_cast<Encoder*>(self)->Flush(sizeof buffer);
            return true;
        };
        output.term_destination = [](j_compress_ptr self) {
            static_cast<Encoder*>(self)->Flush(sizeof buffer - self->dest->free_in_buffer);
        };
        dest = &output;
    }
    ~Encoder() { jpeg_destroy_compress(this); }

    void Flush(size_t count) {
        file.Write(buffer, count);
        output.next_output_byte = buffer;
        output.free_in_buffer = sizeof buffer;
    }

    MemWriter& file;
    ErrorHandler errors;
    jpeg_destination_mgr output{};
    uint8_t buffer[4096];
};

/// From cyan, magenta, yellow and black to RGB. Adobe's programs store how much light each ink lets through.
void MixInks(std::span<const uint8_t> inks, bool storesLight, uint8_t* pixels) {
    const auto light = [&](size_t at) { return storesLight ? inks[at] : 255 - inks[at]; };
    for (size_t at = 0; at < inks.size(); at += CMYK_BYTES)
        for (int channel = 0; channel < RGB_BYTES; ++channel)
            *pixels++ = uint8_t((light(at + channel) * light(at + RGB_BYTES) + 127) / 255);
}

/// The colour space and its number of channels.
std::pair<J_COLOR_SPACE, int> GetInputLayout(int format) {
    switch (format) {
    case TEXTURE_R8: return {JCS_GRAYSCALE, 1};
    case TEXTURE_RGB: return {JCS_EXT_RGB, 3};
    case TEXTURE_BGR: return {JCS_EXT_BGR, 3};
    case TEXTURE_RGBA: return {JCS_EXT_RGBX, 4};
    case TEXTURE_BGRA: return {JCS_EXT_BGRX, 4};
    default: throw FormatError("unsupported pixel format");
    }
}

} // namespace

bool IsJpeg(Bytes file) {
    return file.size() >= 2 && file[0] == 0xFF && file[1] == 0xD8;
}

Image DecodeJpeg(Bytes file, Extent extent) {
    Decoder decoder;
    jpeg_mem_src(&decoder, file.data(), file.size());
    jpeg_read_header(&decoder, true);
    CheckPlausibleSize(uint64_t(decoder.image_width) * decoder.image_height, file, MAX_PIXELS_PER_BYTE);
    Image image{.width = int(decoder.image_width), .height = int(decoder.image_height), .format = TEXTURE_RGB};
    if (extent == Extent::Header) return image;

    const bool isCmyk = decoder.jpeg_color_space == JCS_CMYK || decoder.jpeg_color_space == JCS_YCCK;
    decoder.out_color_space = isCmyk ? JCS_CMYK : JCS_RGB;
    const size_t rowBytes = size_t(image.width) * RGB_BYTES;
    CheckDecodedSize(rowBytes * image.height, file);
    jpeg_start_decompress(&decoder);
    image.Allocate(rowBytes);
    std::vector<uint8_t> inks(isCmyk ? size_t(image.width) * CMYK_BYTES : 0);
    while (decoder.output_scanline < decoder.output_height) {
        uint8_t* pixels = image.pixels.get() + decoder.output_scanline * rowBytes;
        uint8_t* row = isCmyk ? inks.data() : pixels;
        jpeg_read_scanlines(&decoder, &row, 1);
        if (isCmyk) MixInks(inks, decoder.saw_Adobe_marker, pixels);
    }
    return image;
}

void EncodeJpeg(const PluginTextureSource& source, MemWriter& file) {
    Encoder encoder(file);
    encoder.image_width = source.width;
    encoder.image_height = source.height;
    std::tie(encoder.in_color_space, encoder.input_components) = GetInputLayout(source.format);
    jpeg_set_defaults(&encoder);
    jpeg_set_quality(&encoder, QUALITY, true);
    jpeg_start_compress(&encoder, true);

    MemReader pixels(source.images[0], source.sizes[0]);
    for (int y = 0; y < source.height; ++y) {
        auto* row = const_cast<uint8_t*>(pixels.Bytes(size_t(source.width) * encoder.input_components).data());
        jpeg_write_scanlines(&encoder, &row, 1);
    }
    jpeg_finish_compress(&encoder);
}

} // namespace BrelkEngine::FITextureLoader
