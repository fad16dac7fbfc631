#include "Classes/Core/IDSystem.h"

#include "Classes/Core/ObjectPool.h"
#include "Classes/Core/Report.h"

#include <climits>

namespace BrelkEngine {

Core::IDHandle::~IDHandle() {
    owner->Free(id);
}

int IDSystem::AllocateRange(int count) {
    Assert(count > 0);
    std::scoped_lock lock(mutex);
    int first = end;
    if (const auto fit = freeRunsByLength.lower_bound({count, 0}); fit != freeRunsByLength.end()) {
        const int length = fit->first;
        first = fit->second;
        RemoveFreeRun(first, length);
        if (length > count) AddFreeRun(first + count, length - count);
    } else {
        if (count > (capacity > 0 ? capacity : INT_MAX) - end) return -1;
        end += count;
    }
    usedRuns[first] = count;
    return first;
}

std::shared_ptr<Core::IDHandle> IDSystem::Allocate(int count) {
    const int id = AllocateRange(count);
    return id < 0 ? nullptr : Core::MakePooled<Core::IDHandle>(Self<IDSystem>(), id, count);
}

void IDSystem::Free(int id) {
    std::scoped_lock lock(mutex);
    const auto run = usedRuns.extract(id);
    if (!run) return;
    int first = id, last = id + run.mapped();
    if (const auto next = freeRuns.find(last); next != freeRuns.end()) {
        last += next->second;
        RemoveFreeRun(next->first, next->second);
    }
    if (auto previous = freeRuns.lower_bound(first); previous != freeRuns.begin()) {
        --previous;
        if (previous->first + previous->second == first) {
            first = previous->first;
            RemoveFreeRun(previous->first, previous->second);
        }
    }
    if (last == end)
        end = first;
    else
        AddFreeRun(first, last - first);
}

int IDSystem::GetEnd() const {
    std::scoped_lock lock(mutex);
    return end;
}

void IDSystem::AddFreeRun(int first, int count) {
    freeRuns[first] = count;
    freeRunsByLength.emplace(count, first);
}

void IDSystem::RemoveFreeRun(int first, int count) {
    freeRuns.erase(first);
    freeRunsByLength.erase({count, first});
}

std::shared_ptr<IDSystem> CreateIDSystem(int capacity) {
    return std::make_shared<IDSystem>(capacity);
}

} // namespace BrelkEngine
