#pragma once

#include <algorithm>
#include <memory>
#include <vector>

namespace BrelkEngine {

/// Objects in the order they were added, without owning them. Expired entries drop out by themselves, so nothing has
/// to unregister. Readers get a snapshot, and may change the list while they walk it.
template <class T>
class WeakList {
public:
    /// Appends in amortised constant time, without looking for duplicates.
    void Add(std::weak_ptr<T> item) {
        if (items.size() >= pruneAt) Prune();
        items.push_back(std::move(item));
    }

    /// Appends unless the item is listed already. Linear time.
    void AddOnce(const std::shared_ptr<T>& item) {
        if (std::ranges::none_of(items, [&](const auto& entry) { return IsSame(entry, item); })) Add(item);
    }

    void Remove(const std::shared_ptr<T>& item) {
        std::erase_if(items, [&](const auto& entry) { return IsSame(entry, item); });
    }

    /// Drops the expired entries and the live ones that `predicate` accepts.
    template <class Predicate>
    void RemoveIf(Predicate predicate) {
        std::erase_if(items, [&](const auto& entry) {
            const auto item = entry.lock();
            return !item || predicate(*item);
        });
    }

    /// The live objects.
    std::vector<std::shared_ptr<T>> Lock() const {
        std::vector<std::shared_ptr<T>> live;
        live.reserve(items.size());
        for (const auto& entry : items)
            if (auto item = entry.lock()) live.push_back(std::move(item));
        return live;
    }

    /// The live objects; leaves the list empty.
    std::vector<std::shared_ptr<T>> Take() {
        if (items.empty()) return {};
        auto live = Lock();
        items.clear();
        return live;
    }

private:
    static constexpr size_t MIN_PRUNE_SIZE = 16;

    static bool IsSame(const std::weak_ptr<T>& entry, const std::shared_ptr<T>& item) {
        return !entry.owner_before(item) && !item.owner_before(entry);
    }

    void Prune() {
        std::erase_if(items, [](const auto& entry) { return entry.expired(); });
        pruneAt = std::max(MIN_PRUNE_SIZE, items.size() * 2);
    }

    std::vector<std::weak_ptr<T>> items;
    size_t pruneAt = MIN_PRUNE_SIZE;
};

} // namespace BrelkEngine
