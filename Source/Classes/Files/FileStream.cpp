#include "Classes/Files/FileStream.h"

#include "Classes/Core/Report.h"

#include <algorithm>

namespace BrelkEngine {

std::shared_ptr<FileStream> FileStream::Open(const std::string& diskPath, Platform::FileAccess access,
                                             const WString& path) {
    using enum Platform::FileAccess;
    Platform::FileHandle file = Platform::OpenFileHandle(diskPath, access);
    if (!file) return nullptr;
    auto stream = std::make_shared<FileStream>(std::move(file));
    stream->SetPath(path);
    stream->SetPermissions(access == Read || access == Update, access != Read);
    return stream;
}

FileStream::FileStream(Platform::FileHandle handle) : file(std::move(handle)) {
    if (std::fseek(file.get(), 0, SEEK_END) == 0) size = std::ftell(file.get());
    std::rewind(file.get());
}

// The C library needs a seek between reading and writing.
void FileStream::Turn(Direction next) {
    if (direction != next && direction != Direction::None) Seek(position);
    direction = next;
}

void FileStream::Seek(uint64_t target) {
    if (target > size) RuntimeError("Seek position outside of file bounds.");
    if (file && std::fseek(file.get(), static_cast<long>(target), SEEK_SET) != 0 && direction == Direction::Writing)
        writeFailed = true;
    position = target;
}

uint64_t FileStream::Read(void* data, uint64_t count) {
    RequireRead();
    if (count == 0) return 0;
    if (count > GetRemaining()) RuntimeError("End of file reached");
    Turn(Direction::Reading);
    const uint64_t done = std::fread(data, 1, count, file.get());
    position += done;
    if (done < count) size = position; // the file has shrunk, and loops that test Eof() must end
    return done;
}

uint64_t FileStream::Write(const void* data, uint64_t count) {
    RequireWrite();
    if (!file || count == 0) return 0;
    Turn(Direction::Writing);
    const uint64_t done = std::fwrite(data, 1, count, file.get());
    writeFailed |= done < count;
    position += done;
    size = std::max(size, position);
    return done;
}

void FileStream::Flush() {
    if (file && direction == Direction::Writing) writeFailed |= std::fflush(file.get()) != 0;
}

void FileStream::CloseHandle() {
    if (file) writeFailed |= std::fclose(file.release()) != 0;
    position = size = 0;
}

void FileStream::Close() {
    if (!file) return;
    CloseHandle();
    if (writeFailed) RuntimeError("Error closing file.");
}

bool FileStream::Commit() {
    if (file) writeFailed |= !Platform::SyncFile(file.get());
    CloseHandle();
    return !writeFailed;
}

} // namespace BrelkEngine
