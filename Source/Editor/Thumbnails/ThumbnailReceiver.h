#pragma once

#include "Classes/GUI/Widgets/UIElement.h"

namespace BrelkEngine::Editor {

/// Whoever asks the ThumbnailManager for images.
class ThumbnailReceiver : public UIElement {
public:
    /// Called on the main thread with the path and size of the request. True when the image was shown.
    virtual bool ReceiveThumbnail(std::shared_ptr<Pixmap> image, const WString& path, int size) = 0;
};

} // namespace BrelkEngine::Editor
