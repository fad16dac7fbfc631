#pragma once

#include "Editor/Browser/FilePath.h"
#include "Editor/Thumbnails/ThumbnailReceiver.h"

namespace BrelkEngine {

class Label;

namespace Editor {

class ThumbnailManager;

/// A window without a frame that shows a file's name, date, size and a large thumbnail beside its tile.
class PopupPreview : public ThumbnailReceiver {
public:
    explicit PopupPreview(std::shared_ptr<ThumbnailManager> thumbnails) : thumbnails(std::move(thumbnails)) {}

    /// Makes the hidden window; called once.
    bool Build(std::shared_ptr<Window> parent);

    /// `tileRect` is x, y, width and height in the client area of the parent window.
    void Show(const FilePath& file, const iVec4& tileRect);

    /// Also gives up a thumbnail that has not arrived.
    void Hide() override;
    bool ReceiveThumbnail(std::shared_ptr<Pixmap> thumbnail, const WString& path, int size) override;

    const std::shared_ptr<Window>& GetPopupWindow() const { return window; }

private:
    using Widget::Show;

    void PlaceBeside(const iVec4& tileRect);

    std::shared_ptr<ThumbnailManager> thumbnails;
    std::shared_ptr<Window> window;
    std::shared_ptr<Interface> ui;
    std::shared_ptr<Panel> image;
    std::shared_ptr<Label> title, header, dateLabel, sizeLabel;
    std::vector<std::shared_ptr<Label>> lines;
    std::shared_ptr<Object> request;
};

} // namespace Editor
} // namespace BrelkEngine
