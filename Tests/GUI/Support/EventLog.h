#pragma once

#include "Classes/Core/Event.h"

#include <algorithm>
#include <vector>

namespace BrelkEngine::Testing {

/// Records the events of one source, or with null of all, while it lives.
class EventLog {
public:
    explicit EventLog(const std::shared_ptr<Object>& source = nullptr) {
        ListenEvent(EVENT_NONE, source, lifetime, [this](const Event& event) {
            events.push_back(event);
            return true;
        });
    }
    EventLog(const EventLog&) = delete;

    std::vector<Event> Of(int id) const {
        std::vector<Event> found;
        std::ranges::copy_if(events, std::back_inserter(found), [&](const Event& event) { return event.id == id; });
        return found;
    }

    int Count(int id) const { return int(Of(id).size()); }

    /// The data of each event with this id, in order.
    std::vector<int> Data(int id) const {
        std::vector<int> data;
        for (const Event& event : Of(id)) data.push_back(event.data);
        return data;
    }

    /// In order, which of the given ids occurred.
    std::vector<int> Ids(std::initializer_list<int> wanted) const {
        std::vector<int> ids;
        for (const Event& event : events)
            if (std::ranges::count(wanted, event.id)) ids.push_back(event.id);
        return ids;
    }

    std::vector<Event> events;

private:
    std::shared_ptr<Object> lifetime = std::make_shared<Object>();
};

} // namespace BrelkEngine::Testing
