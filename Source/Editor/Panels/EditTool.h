#pragma once

#include "Classes/GUI/Widgets/UIElement.h"

namespace BrelkEngine::Editor {

/// One tool of an edit mode. A subclass gives it behaviour in ProcessEvent().
class EditTool : public UIElement {
public:
    EditTool(WString name, std::shared_ptr<Icon> picture) : name(std::move(name)) { ownIcon = std::move(picture); }

    /// Starts sending the events of the view panel's viewports to ProcessEvent().
    virtual void ListenViewports();

    /// Also the text of its entry in the "Tools" menu.
    const WString name;
};

} // namespace BrelkEngine::Editor
