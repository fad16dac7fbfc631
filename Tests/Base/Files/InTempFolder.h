#pragma once

#include "Classes/Files/BufferStream.h"
#include "Classes/Files/FileSystem.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/Raises.h"

#include <gmock/gmock.h>

namespace BrelkEngine::Testing {

/// Runs a test with an empty current folder.
class InTempFolder : public testing::Test {
protected:
    InTempFolder() { ChangeDir(folder.Path()); }
    ~InTempFolder() override { ChangeDir(previous); }

    static bool Shell(const std::string& command) { return std::system(command.c_str()) == 0; }

    const WString previous = CurrentDir();
    const TempFolder folder;
};

inline std::shared_ptr<Buffer> BufferOf(std::string_view bytes) {
    return CreateBuffer(bytes.data(), bytes.size());
}

inline std::string TextOf(const std::shared_ptr<Buffer>& buffer) {
    return buffer ? std::string(buffer->Bytes().begin(), buffer->Bytes().end()) : "(null)";
}

} // namespace BrelkEngine::Testing
