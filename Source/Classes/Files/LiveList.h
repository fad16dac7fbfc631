#pragma once

#include <memory>
#include <mutex>
#include <vector>

namespace BrelkEngine {

/// The process-wide list of those objects of a class that were added and still live. Any thread may use it.
template <typename T>
class LiveList {
public:
    static void Add(const std::shared_ptr<T>& object) {
        LiveList& list = Get();
        const std::scoped_lock lock(list.mutex);
        std::erase_if(list.objects, [](const auto& entry) { return entry.expired(); });
        list.objects.push_back(object);
    }

    /// In the order of adding.
    static std::vector<std::shared_ptr<T>> Snapshot() {
        std::vector<std::shared_ptr<T>> live;
        LiveList& list = Get();
        const std::scoped_lock lock(list.mutex);
        for (const auto& entry : list.objects)
            if (auto object = entry.lock()) live.push_back(std::move(object));
        return live;
    }

private:
    static LiveList& Get() {
        static auto& list = *new LiveList; // never destroyed, so that it can be used during exit
        return list;
    }

    std::mutex mutex;
    std::vector<std::weak_ptr<T>> objects;
};

} // namespace BrelkEngine
