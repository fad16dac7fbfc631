#pragma once

#include "Classes/Core/Object.h"

#include <map>
#include <mutex>
#include <set>
#include <unordered_map>

namespace BrelkEngine {

class IDSystem;

namespace Core {

/// A run of ids that returns to its allocator on destruction.
class IDHandle : public Object {
public:
    IDHandle(std::shared_ptr<IDSystem> owner, int id, int count) : owner(std::move(owner)), id(id), count(count) {}
    IDHandle(const IDHandle&) = delete;
    ~IDHandle() override;

    /// The first id of the run.
    int GetID() const { return id; }
    int GetCount() const { return count; }

private:
    std::shared_ptr<IDSystem> owner;
    int id;
    int count;
};

} // namespace Core

/// Hands out runs of consecutive integers from 0 up, reusing freed runs by best fit. Any thread.
class IDSystem : public Object {
public:
    /// A capacity of 0 means no limit.
    explicit IDSystem(int capacity = 0) : capacity(capacity) {}

    /// The first id of a run of `count`, or -1 when none is left.
    int AllocateRange(int count = 1);

    /// Null when no run is left.
    std::shared_ptr<Core::IDHandle> Allocate(int count = 1);

    /// Returns the run that starts at `id`. Other ids are ignored.
    void Free(int id);

    /// One past the highest id in use.
    int GetEnd() const;

private:
    void AddFreeRun(int first, int count);
    void RemoveFreeRun(int first, int count);

    const int capacity;
    mutable std::mutex mutex;
    int end = 0;
    std::unordered_map<int, int> usedRuns; // first id to length
    std::map<int, int> freeRuns;           // first id to length
    std::set<std::pair<int, int>> freeRunsByLength;
};

std::shared_ptr<IDSystem> CreateIDSystem(int capacity = 0);

} // namespace BrelkEngine
