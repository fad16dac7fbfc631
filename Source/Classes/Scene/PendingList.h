#pragma once

#include "Classes/Core/WeakList.h"

#include <utility>

namespace BrelkEngine {

/// A member of the objects in a PendingList, which alone writes it.
class PendingMark {
public:
    /// Whether the next pass comes to the object.
    bool IsWaiting() const { return waiting; }

private:
    template <class T>
    friend class PendingList;

    bool waiting = false;
    bool listed = false; ///< Also true of an object that was removed since the last pass.
};

/// Objects that wait for a pass over them, each once however often it is added, in the order in which they came.
template <class T>
class PendingList {
public:
    explicit PendingList(PendingMark T::* mark) : mark(mark) {}

    void Add(T& item) {
        PendingMark& own = item.*mark;
        own.waiting = true;
        if (!std::exchange(own.listed, true)) items.Add(item.template Self<T>());
    }

    /// Returns whether the object was waiting.
    bool Remove(T& item) { return std::exchange((item.*mark).waiting, false); }

    /// The live objects; leaves the list empty.
    std::vector<std::shared_ptr<T>> Take() {
        auto taken = items.Take();
        std::erase_if(taken, [this](const auto& item) {
            ((*item).*mark).listed = false;
            return !Remove(*item);
        });
        return taken;
    }

    /// Calls `visit` for each live object and keeps those for which it returns true, or that are added meanwhile.
    template <class Visitor>
    void Visit(Visitor visit) {
        for (const auto& item : items.Lock())
            if (Remove(*item) && visit(*item)) Add(*item);
        items.RemoveIf([this](T& item) {
            PendingMark& own = item.*mark;
            own.listed = own.waiting;
            return !own.listed;
        });
    }

private:
    PendingMark T::* const mark;
    WeakList<T> items;
};

} // namespace BrelkEngine
