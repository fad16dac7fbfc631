#pragma once

#include "Platform/System/Descriptor.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace BrelkEngine::Platform {

/// Our end of a pipe to a child process.
class Pipe {
public:
    /// `replies` are the child's outputs. A write keeps them drained, or both sides could wait for each other.
    explicit Pipe(Descriptor end, std::vector<std::shared_ptr<Pipe>> replies = {});

    /// What has arrived since the last call. Never blocks.
    std::string Take();

    /// Blocks until all is written or the child stops reading. Gives the count written.
    uint64_t Write(const void* data, uint64_t size);

    void Close() { end = Descriptor(); }

    /// Sleeps until one of the pipes has data, or for a moment, and takes in what they hold.
    static void Drain(std::span<const std::shared_ptr<Pipe>> pipes, const Descriptor* writable = nullptr);

private:
    void Receive();

    Descriptor end;
    std::vector<std::shared_ptr<Pipe>> replies;
    std::string received;
};

} // namespace BrelkEngine::Platform
