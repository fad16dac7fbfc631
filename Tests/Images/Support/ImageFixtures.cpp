#include "Tests/Images/Support/ImageFixtures.h"

#include "Classes/Files/Process.h"
#include "Tests/Support/Folders.h"

#include <gtest/gtest.h>
#include <random>

namespace BrelkEngine::Testing {
namespace {

std::string Run(const WString& program, const std::vector<String>& arguments) {
    const auto process = CreateProcess(program, arguments);
    if (!process) throw std::runtime_error("cannot start " + String(program));
    if (process->Wait() != 0) throw std::runtime_error(process->errorStream->ReadString());
    return process->outputStream->ReadString();
}

PixmapPtr ReadRawRgba(const String& path, const std::string& sizeText) {
    iVec2 size;
    std::istringstream(sizeText) >> size.x >> size.y;
    const std::string bytes = ReadBytes(path);
    return CreatePixmap(size, TEXTURE_RGBA, CreateBuffer(bytes.data(), bytes.size()));
}

/// Byte by byte, as RGBA; empty when the images cannot be compared.
std::vector<int> Subtract(const PixmapPtr& a, const PixmapPtr& b) {
    if (!a || !b || a->size != b->size) return {};
    const ByteList first = BytesOf(a->Convert(TEXTURE_RGBA)), second = BytesOf(b->Convert(TEXTURE_RGBA));
    std::vector<int> differences(Min(first.size(), second.size()));
    for (size_t i = 0; i < differences.size(); ++i) differences[i] = std::abs(first[i] - second[i]);
    return differences;
}

} // namespace

std::shared_ptr<Plugin> LoadImagePlugin() {
    auto plugin = LoadPlugin(BinFolder() + "/Plugins/FITextureLoader", LOAD_QUIET);
    if (!plugin) throw std::runtime_error("the image plug-in did not load");
    return plugin;
}

ByteList BytesOf(const PixmapPtr& pixmap) {
    return pixmap ? ByteList(pixmap->pixels->Bytes().begin(), pixmap->pixels->Bytes().end()) : ByteList();
}

PixmapPtr MakePixmap(int width, int height, TextureFormat format, const ByteList& bytes) {
    return CreatePixmap(width, height, format, CreateBuffer(bytes.data(), bytes.size()));
}

PixmapPtr MakeNoise(int width, int height, TextureFormat format, unsigned seed) {
    auto pixmap = CreatePixmap(width, height, format);
    std::ranges::generate(pixmap->pixels->Bytes(), std::mt19937(seed));
    return pixmap;
}

std::shared_ptr<BufferStream> MakeStream(std::string_view bytes, const WString& path) {
    return CreateBufferStream(CreateBuffer(bytes.data(), bytes.size()), path);
}

int LargestDifference(const PixmapPtr& a, const PixmapPtr& b) {
    const auto differences = Subtract(a, b);
    return differences.empty() ? 256 : std::ranges::max(differences);
}

double ColorPsnr(const PixmapPtr& a, const PixmapPtr& b) {
    const auto differences = Subtract(a, b);
    if (differences.empty()) return 0;
    double sum = 0;
    for (size_t i = 0; i < differences.size(); ++i)
        if (i % 4 != 3) sum += differences[i] * differences[i];
    return 10 * std::log10(255.0 * 255 * (differences.size() / 4 * 3) / sum);
}

std::string RunImageMagick(const std::vector<String>& arguments) {
    return Run(FindExecutable("convert"), arguments);
}

PixmapPtr DecodeWithImageMagick(const String& path) {
    const TempFolder folder;
    const String raw = folder / "pixels";
    return ReadRawRgba(raw, RunImageMagick({path + "[0]", "-set", "colorspace", "sRGB", "-depth", "8", "-print",
                                            "%w %h", "rgba:" + raw}));
}

PixmapPtr DecodeWithPillow(const String& path) {
    constexpr auto SCRIPT = "import sys, PIL.Image\n"
                            "image = PIL.Image.open(sys.argv[1]).convert('RGBA')\n"
                            "open(sys.argv[2], 'wb').write(image.tobytes())\n"
                            "print(*image.size)";
    const TempFolder folder;
    const String raw = folder / "pixels";
    return ReadRawRgba(raw, Run("/usr/bin/python3", {"-c", SCRIPT, path, raw}));
}

} // namespace BrelkEngine::Testing
