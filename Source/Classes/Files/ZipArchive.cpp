#include "Classes/Files/Archive.h"
#include "Classes/Files/BinaryReader.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"

#include <lzma.h>
#include <zip.h>

namespace BrelkEngine {

namespace {

constexpr uint64_t BLOCK_SIZE = 1 << 20;

using ZipHandle = std::unique_ptr<zip_t, decltype(&zip_discard)>;

/// Takes blocks from `read` until it gives none. The stated size only bounds the result: a damaged one allocates
/// nothing.
std::shared_ptr<Buffer> ReadBlocks(uint64_t statedSize, const auto& read) {
    auto buffer = CreateBuffer();
    for (uint64_t done = 0; done <= statedSize;) {
        // Asking for one byte too many makes the decoder reach the end, where it verifies the checksum.
        buffer->Resize(done + std::min(BLOCK_SIZE, statedSize - done) + 1, done > 0);
        const int64_t count = read(buffer->Data() + done, buffer->GetSize() - done);
        if (count < 0) break;
        if (count == 0) {
            buffer->Resize(done);
            return done == statedSize ? buffer : nullptr;
        }
        done += count;
    }
    return nullptr;
}

/// Real data of that size does not shrink to so little; an archive made to exhaust the memory does.
bool IsBomb(const zip_stat_t& status) {
    constexpr uint64_t HARMLESS_BYTES = 256 << 20, MAX_EXPANSION = 200;
    if (std::max(status.size, status.comp_size) > Buffer::MAX_SIZE) return true;
    return status.size > HARMLESS_BYTES && status.size / MAX_EXPANSION > status.comp_size;
}

/// Debian's libzip is built without this method. The entry starts with a version and the coder's properties.
std::shared_ptr<Buffer> DecodeLzma(const Buffer& packed, const zip_stat_t& status) {
    MemReader in(packed.Bytes());
    std::span<const uint8_t> properties;
    try {
        in.Skip(sizeof(uint16_t));
        properties = in.Bytes(in.Read<uint16_t>());
    } catch (const FormatError&) {
        return nullptr;
    }

    lzma_filter filters[] = {{LZMA_FILTER_LZMA1, nullptr}, {LZMA_VLI_UNKNOWN, nullptr}};
    if (lzma_properties_decode(filters, nullptr, properties.data(), properties.size()) != LZMA_OK) return nullptr;
    const std::unique_ptr<void, decltype(&std::free)> options(filters[0].options, std::free);
    lzma_stream decoder = LZMA_STREAM_INIT;
    const std::unique_ptr<lzma_stream, decltype(&lzma_end)> guard(&decoder, lzma_end);
    if (lzma_raw_decoder(&decoder, filters) != LZMA_OK) return nullptr;

    decoder.next_in = packed.Data() + in.GetPosition();
    decoder.avail_in = in.GetRemaining();
    const auto contents = ReadBlocks(status.size, [&](uint8_t* block, uint64_t room) -> int64_t {
        // The end marker is optional, so decoding stops at the stated size.
        const uint64_t wanted = std::min<uint64_t>(room, status.size - decoder.total_out);
        if (wanted == 0) return 0;
        decoder.next_out = block;
        decoder.avail_out = wanted;
        const lzma_ret result = lzma_code(&decoder, LZMA_RUN);
        return result == LZMA_OK || result == LZMA_STREAM_END ? static_cast<int64_t>(wanted - decoder.avail_out) : -1;
    });
    return contents && lzma_crc32(contents->Data(), contents->GetSize(), 0) == status.crc ? contents : nullptr;
}

class ZipArchive : public Archive {
public:
    explicit ZipArchive(std::string diskPath) : diskPath(std::move(diskPath)) { OpenFromDisk(); }

    explicit ZipArchive(std::shared_ptr<Buffer> bytes) : memory(std::move(bytes)) {
        zip_source_t* source = zip_source_buffer_create(memory->Data(), memory->GetSize(), 0, nullptr);
        if (source && memory->GetSize() > 0) zip.reset(zip_open_from_source(source, ZIP_RDONLY, nullptr));
        if (!zip) zip_source_free(source);
    }

    bool IsOpen() const { return zip != nullptr; }

    std::vector<Entry> List() override {
        std::vector<Entry> entries;
        for (int64_t i = 0; i < zip_get_num_entries(zip.get(), 0); ++i) {
            zip_stat_t status;
            const bool known = zip_stat_index(zip.get(), i, 0, &status) == 0;
            entries.push_back({known ? status.name : "", known ? status.size : 0});
        }
        return entries;
    }

    std::shared_ptr<Buffer> Read(size_t entry, const String& password) override {
        zip_stat_t status;
        if (!zip || zip_stat_index(zip.get(), entry, 0, &status) != 0 || IsBomb(status)) return nullptr;
        // libzip 1.7 would refuse it too, but leak its reader.
        if (!zip_encryption_method_supported(status.encryption_method, false)) return nullptr;
        const bool decodeHere = status.comp_method == ZIP_CM_LZMA && status.encryption_method == ZIP_EM_NONE;
        const std::unique_ptr<zip_file_t, decltype(&zip_fclose)> file(
            zip_fopen_index_encrypted(zip.get(), entry, decodeHere ? ZIP_FL_COMPRESSED : 0,
                                      password.empty() ? nullptr : password.c_str()),
            zip_fclose);
        if (!file) return nullptr;

        const auto bytes = ReadBlocks(decodeHere ? status.comp_size : status.size, [&](uint8_t* block, uint64_t room) {
            return zip_fread(file.get(), block, room);
        });
        return bytes && decodeHere ? DecodeLzma(*bytes, status) : bytes;
    }

    // A second handle does the writing, into a temporary file that libzip renames, so a failure changes nothing.
    bool Write(const WString& path, const Buffer& contents, bool compress, const String& password) override {
        ZipHandle writer(memory ? nullptr : zip_open(diskPath.c_str(), 0, nullptr), zip_discard);
        if (!writer) return false;
        zip_source_t* source = zip_source_buffer(writer.get(), contents.Data(), contents.GetSize(), 0);
        if (!source) return false;
        const int64_t entry =
            zip_file_add(writer.get(), String(path).c_str(), source, ZIP_FL_OVERWRITE | ZIP_FL_ENC_UTF_8);
        if (entry < 0) {
            zip_source_free(source);
            return false;
        }
        if (zip_set_file_compression(writer.get(), entry, compress ? ZIP_CM_DEFLATE : ZIP_CM_STORE, 0) != 0)
            return false;
        if (!password.empty() && zip_file_set_encryption(writer.get(), entry, ZIP_EM_AES_256, password.c_str()) != 0)
            return false;
        if (zip_close(writer.get()) != 0) return false;
        writer.release();
        OpenFromDisk();
        return true;
    }

private:
    void OpenFromDisk() { zip.reset(zip_open(diskPath.c_str(), ZIP_RDONLY, nullptr)); }

    std::string diskPath;
    std::shared_ptr<Buffer> memory; // for an archive that is not a file on disk
    ZipHandle zip{nullptr, zip_discard};
};

} // namespace

std::unique_ptr<Archive> OpenZipArchive(const WString& path, int flags) {
    std::unique_ptr<ZipArchive> archive;
    if (const auto file = FindDiskFile(path)) // writing replaces what a link leads to, and not the link
        archive = std::make_unique<ZipArchive>(DiskPath(RealPath(FromDiskPath(*file))));
    else if (const auto stream = ReadFile(path, flags); stream && stream->GetSize() <= Buffer::MAX_SIZE)
        archive = std::make_unique<ZipArchive>(stream->ReadRemaining());
    return archive && archive->IsOpen() ? std::move(archive) : nullptr;
}

} // namespace BrelkEngine
