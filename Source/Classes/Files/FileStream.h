#pragma once

#include "Classes/Files/Stream.h"
#include "Platform/System/Disk.h"

namespace BrelkEngine {

/// A buffered stream over a file on disk. ReadFile(), WriteFile() and OpenFile() make them.
class FileStream : public Stream {
public:
    /// Null when the file at `diskPath` cannot be opened. The stream carries `path`.
    static std::shared_ptr<FileStream> Open(const std::string& diskPath, Platform::FileAccess access,
                                            const WString& path);

    explicit FileStream(Platform::FileHandle file);

    using Stream::Read;
    using Stream::Write;
    uint64_t GetPosition() override { return position; }
    uint64_t GetSize() override { return size; }
    void Seek(uint64_t position) override;
    uint64_t Read(void* data, uint64_t size) override;
    uint64_t Write(const void* data, uint64_t size) override;
    void Flush() override;
    void Close() override;

    /// Waits for the disk and closes, without raising. False when anything written was lost.
    bool Commit();

private:
    enum class Direction { None, Reading, Writing };

    void Turn(Direction next);
    void CloseHandle();

    Platform::FileHandle file;
    uint64_t position = 0;
    uint64_t size = 0;
    Direction direction = Direction::None;
    bool writeFailed = false;
};

} // namespace BrelkEngine
