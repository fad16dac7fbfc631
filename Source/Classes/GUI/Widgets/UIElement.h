#pragma once

#include "Classes/Core/Event.h"
#include "Classes/GUI/Widgets/Panel.h"

namespace BrelkEngine {

/// The base of an application's pages and dialogs: a panel that gets the events it asks for in one handler.
class UIElement : public Panel {
public:
    /// False consumes the event.
    virtual bool ProcessEvent(const Event& event);

    /// Sends events to ProcessEvent() for as long as the element lives; listening does not keep it alive.
    /// EVENT_NONE means every id, and a null source every source.
    void Listen(int id, std::shared_ptr<Object> source);

protected:
    using Widget::Listen;
};

} // namespace BrelkEngine
