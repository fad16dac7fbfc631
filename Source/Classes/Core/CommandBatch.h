#pragma once

#include <cstddef>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>
#include <vector>

namespace BrelkEngine::Core {

/// Calls to be made later, in order. They lie one behind the other in pooled blocks, so queueing one rarely allocates.
/// Calls that are never made are destroyed with the batch. Not thread-safe.
class CommandBatch {
public:
    class Command {
    public:
        virtual ~Command() = default;
        virtual void Run() = 0;

    private:
        friend CommandBatch;
        size_t size = 0; ///< from this command to the next
    };

    CommandBatch() = default;
    CommandBatch(CommandBatch&& other) noexcept : blocks(std::exchange(other.blocks, {})) {}
    CommandBatch& operator=(CommandBatch&&) = delete;
    ~CommandBatch() {
        Consume([](Command&) { return false; });
    }

    void Swap(CommandBatch& other) { blocks.swap(other.blocks); }
    bool IsEmpty() const { return blocks.empty(); }

    /// `call` is copied or moved, and called once.
    template <class Call>
    void Add(Call&& call) {
        struct Stored : Command {
            explicit Stored(Call&& call) : call(std::forward<Call>(call)) {}
            void Run() override { call(); }
            std::decay_t<Call> call;
        };
        static_assert(alignof(Stored) <= ALIGNMENT);
        constexpr size_t size = (sizeof(Stored) + ALIGNMENT - 1) / ALIGNMENT * ALIGNMENT;
        Block& block = GetBlock(size);
        Command* command = new (block.memory.get() + block.used) Stored(std::forward<Call>(call));
        command->size = size;
        block.used += size;
    }

    /// Moves the calls of `other` behind those of this batch.
    void Append(CommandBatch&& other);

    /// Hands each command to `run`, until that returns false, and destroys it. Leaves the batch empty.
    template <class Run>
    void Consume(Run&& run) {
        bool running = true;
        for (Block& block : std::exchange(blocks, {})) {
            for (size_t offset = 0; offset < block.used;) {
                auto* command = std::launder(reinterpret_cast<Command*>(block.memory.get() + offset));
                offset += command->size;
                running = running && run(*command);
                command->~Command();
            }
            block.memory.reset();
        }
    }

private:
    static constexpr size_t ALIGNMENT = alignof(std::max_align_t);

    struct Block {
        std::shared_ptr<std::byte[]> memory;
        size_t capacity = 0, used = 0;
    };

    /// The last block, or a new one when `size` bytes do not fit.
    Block& GetBlock(size_t size);

    std::vector<Block> blocks;
};

} // namespace BrelkEngine::Core
