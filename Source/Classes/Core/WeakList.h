#pragma once

#include <algorithm>
#include <memory>
#include <set>
#include <vector>

namespace BrelkEngine {

/// What WeakList and WeakSet share: objects that they do not own. Expired entries drop out by themselves, so nothing
/// has to unregister.
template <class T, class Items>
class WeakCollection {
public:
    /// Drops the expired entries and the live ones that `predicate` accepts.
    template <class Predicate>
    void RemoveIf(Predicate predicate) {
        std::erase_if(items, [&](const auto& entry) {
            const auto item = entry.lock();
            return !item || predicate(*item);
        });
    }

    /// False while there are entries, though their objects may have gone.
    bool IsEmpty() const { return items.empty(); }

    /// The live objects.
    std::vector<std::shared_ptr<T>> Lock() const {
        std::vector<std::shared_ptr<T>> live;
        live.reserve(items.size());
        for (const auto& entry : items)
            if (auto item = entry.lock()) live.push_back(std::move(item));
        return live;
    }

protected:
    /// Before an entry is added. Takes constant time on average.
    void MakeRoom() {
        if (items.size() < pruneAt) return;
        std::erase_if(items, [](const auto& entry) { return entry.expired(); });
        pruneAt = std::max(MIN_PRUNE_SIZE, items.size() * 2);
    }

    Items items;

private:
    static constexpr size_t MIN_PRUNE_SIZE = 16;

    size_t pruneAt = MIN_PRUNE_SIZE;
};

/// Objects in the order they were added. Readers get a snapshot, and may change the list while they walk it.
template <class T>
class WeakList : public WeakCollection<T, std::vector<std::weak_ptr<T>>> {
public:
    /// Appends in amortised constant time, without looking for duplicates.
    void Add(std::weak_ptr<T> item) {
        this->MakeRoom();
        items.push_back(std::move(item));
    }

    /// Appends unless the item is listed already. Linear time.
    void AddOnce(const std::shared_ptr<T>& item) {
        if (std::ranges::none_of(items, [&](const auto& entry) { return IsSame(entry, item); })) Add(item);
    }

    void Remove(const std::shared_ptr<T>& item) {
        std::erase_if(items, [&](const auto& entry) { return IsSame(entry, item); });
    }

    /// The live objects; leaves the list empty.
    std::vector<std::shared_ptr<T>> Take() {
        if (items.empty()) return {};
        auto live = this->Lock();
        items.clear();
        return live;
    }

private:
    using WeakCollection<T, std::vector<std::weak_ptr<T>>>::items;

    static bool IsSame(const std::weak_ptr<T>& entry, const std::shared_ptr<T>& item) {
        return !entry.owner_before(item) && !item.owner_before(entry);
    }
};

/// Objects in no order, each once.
template <class T>
class WeakSet : public WeakCollection<T, std::set<std::weak_ptr<T>, std::owner_less<>>> {
public:
    /// Takes logarithmic time.
    void Add(std::weak_ptr<T> item) {
        this->MakeRoom();
        this->items.insert(std::move(item));
    }
};

} // namespace BrelkEngine
