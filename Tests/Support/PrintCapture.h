#pragma once

#include "Classes/Core/Event.h"

#include <algorithm>

namespace BrelkEngine::Testing {

/// Collects the lines that any thread prints while it lives.
class PrintCapture {
public:
    PrintCapture() {
        Core::DispatchThreadEvents();
        ListenEvent(EVENT_PRINT, nullptr, lifetime, [this](const Event& event) {
            lines.push_back(event.text);
            return true;
        });
    }
    PrintCapture(const PrintCapture&) = delete;

    const std::vector<String>& Lines() const {
        Core::DispatchThreadEvents();
        return lines;
    }

    /// The number of lines that contain the text.
    int Count(const String& text) const {
        return std::ranges::count_if(Lines(), [&](const String& line) { return line.Contains(text); });
    }
    bool Contains(const String& text) const { return Count(text) > 0; }

private:
    std::shared_ptr<Object> lifetime = std::make_shared<Object>();
    std::vector<String> lines;
};

} // namespace BrelkEngine::Testing
