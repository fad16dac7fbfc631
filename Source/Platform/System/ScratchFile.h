#pragma once

#include "Platform/System/Descriptor.h"

#include <ctime>
#include <string>

namespace BrelkEngine::Platform {

/// A new, empty file that is deleted on destruction unless it was moved into place. It is locked while it lives, which
/// tells it from one that a killed process has left behind.
class ScratchFile {
public:
    /// Takes the first of the paths `stem`-0, `stem`-1… that is not in use, and deletes a leftover of that name.
    explicit ScratchFile(const std::string& stem);
    ScratchFile(ScratchFile&&) = default;
    ~ScratchFile();

    /// False when the file could not be created, and after MoveTo().
    explicit operator bool() const { return static_cast<bool>(lock); }
    const std::string& GetPath() const { return path; }

    /// Replaces `target` in one step.
    bool MoveTo(const std::string& target);

    /// For files that belong together, before the first of them is moved. Each gets the time `now`, and what it is to
    /// replace at `target` another one. Whoever can only add files cannot give that to a file of the user's.
    void Announce(const std::string& target, const timespec& now) const;

    /// Moves the leftover `stem`-0 to `target` if it was announced together with the file `sibling`, and for what is at
    /// `target` now, if anything.
    static void Recover(const std::string& stem, const std::string& sibling, const std::string& target);

private:
    std::string path;
    Descriptor lock;
};

} // namespace BrelkEngine::Platform
