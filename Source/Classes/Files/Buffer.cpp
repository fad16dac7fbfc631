#include "Classes/Files/Buffer.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace BrelkEngine {

namespace {

constexpr double HEADROOM = 1.3;

/// The system promises more memory than it has, so an absurd size would end the process instead of failing.
uint64_t CheckSize(uint64_t size) {
    Assert(size <= Buffer::MAX_SIZE, "Buffer size is too large.");
    return size;
}

} // namespace

Buffer::Buffer(uint64_t size, Contents contents) : capacity(CheckSize(size)) {
    if (size == 0) return;
    // The system's fresh memory is zero already, and calloc() knows.
    storage.reset(static_cast<uint8_t*>(contents == Contents::Zeros ? std::calloc(size, 1) : std::malloc(size)));
    if (!storage) throw std::bad_alloc();
    bytes = {storage.get(), size};
}

Buffer::Buffer(void* data, uint64_t size, std::shared_ptr<const void> owner)
    : bytes(static_cast<uint8_t*>(data), size), owner(std::move(owner)), isStatic(true) {}

void Buffer::CheckRange(uint64_t offset, uint64_t count) const {
    if (offset > GetSize() || count > GetSize() - offset) RuntimeError("Illegal buffer offset.");
}

void Buffer::Resize(uint64_t size, bool headroom) {
    if (isStatic) RuntimeError("Cannot resize static bank.");
    if (CheckSize(size) > capacity) {
        const uint64_t wanted = headroom ? static_cast<uint64_t>(size * HEADROOM) : size;
        auto* const block = static_cast<uint8_t*>(std::realloc(storage.get(), wanted));
        if (!block) throw std::bad_alloc();
        static_cast<void>(storage.release());
        storage.reset(block);
        capacity = wanted;
    }
    const uint64_t kept = GetSize();
    bytes = {storage.get(), size};
    if (size > kept) std::memset(Data() + kept, 0, size - kept);
}

void Buffer::Clear() {
    if (!bytes.empty()) std::memset(Data(), 0, GetSize());
}

void Buffer::CopyFrom(uint64_t sourceOffset, const std::shared_ptr<Buffer>& destination, uint64_t destinationOffset,
                      uint64_t count) const {
    if (count == 0) return;
    Assert(destination != nullptr);
    CheckRange(sourceOffset, count);
    destination->CheckRange(destinationOffset, count);
    const auto from = reinterpret_cast<uintptr_t>(Data() + sourceOffset);
    const auto to = reinterpret_cast<uintptr_t>(destination->Data() + destinationOffset);
    if (std::max(from, to) - std::min(from, to) < count) RuntimeError("Memory copy overlap.");
    destination->PokeMemory(destinationOffset, Data() + sourceOffset, count);
}

bool Buffer::Save(const WString& path) const {
    return SaveFile(path, Data(), GetSize());
}

void Buffer::PeekMemory(uint64_t offset, void* destination, uint64_t count) const {
    CheckRange(offset, count);
    if (count > 0) std::memmove(destination, Data() + offset, count);
}

void Buffer::PokeMemory(uint64_t offset, const void* source, uint64_t count) {
    CheckRange(offset, count);
    if (count > 0) std::memmove(Data() + offset, source, count);
}

String Buffer::PeekString(uint64_t offset) const {
    CheckRange(offset, 0);
    const auto rest = bytes.subspan(offset);
    return std::string(rest.begin(), std::ranges::find(rest, 0));
}

WString Buffer::PeekWString(uint64_t offset) const {
    CheckRange(offset, 0);
    std::u16string text((GetSize() - offset) / sizeof(char16_t), u'\0');
    PeekMemory(offset, text.data(), text.size() * sizeof(char16_t));
    return text.substr(0, text.find(u'\0'));
}

void Buffer::PokeString(uint64_t offset, const String& text) {
    PokeMemory(offset, text.c_str(), text.size() + 1);
}

void Buffer::PokeWString(uint64_t offset, const WString& text) {
    PokeMemory(offset, text.c_str(), (text.size() + 1) * sizeof(char16_t));
}

std::shared_ptr<Buffer> CreateBuffer(uint64_t size) {
    return std::make_shared<Buffer>(size);
}

std::shared_ptr<Buffer> CreateUnfilledBuffer(uint64_t size) {
    return std::make_shared<Buffer>(size, Buffer::Contents::Undefined);
}

std::shared_ptr<Buffer> CreateBuffer(const void* data, uint64_t size) {
    auto buffer = CreateUnfilledBuffer(size);
    buffer->PokeMemory(0, data, size);
    return buffer;
}

std::shared_ptr<Buffer> CreateStaticBuffer(const void* data, uint64_t size, std::shared_ptr<const void> owner) {
    return std::make_shared<Buffer>(const_cast<void*>(data), size, std::move(owner));
}

std::shared_ptr<Buffer> LoadBuffer(const WString& path, int flags) {
    const auto stream = ReadFile(path, flags);
    if (!stream) return nullptr;
    const uint64_t size = stream->GetSize();
    auto buffer = stream->ReadRemaining();
    return buffer->GetSize() == size ? buffer : nullptr;
}

} // namespace BrelkEngine
