#pragma once

#include "Classes/Files/Asset.h"
#include "Classes/Math/Vector.h"

#include <map>
#include <memory>
#include <string>

namespace BrelkEngine {

class Pixmap;
class Stream;
class SvgDrawing;

/// An SVG image, drawn on demand at any scale. GUI thread only.
class Icon : public Asset {
    iVec2 iconsize;

public:
    /// Pixels at scale 1.
    const iVec2& size = iconsize;

    Icon();
    ~Icon() override;

    void Unload() override;
    /// Icons keep no path, so this always fails.
    bool Reload(int flags = LOAD_DEFAULT) override;
    /// Reads from the stream's position, where "<?xml" or "<svg" must stand, and leaves the position unchanged.
    bool Load(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT) override;
    std::shared_ptr<Asset> Copy() override;
    /// Writes the text as it was read. The extension must be "svg".
    bool Save(const WString& path, int flags = SAVE_DEFAULT) override;

    /// Straight RGBA; null for an empty icon, a result below one pixel or a drawing that would take too long. With
    /// `cache`, callers that ask for the same scale share one pixmap.
    std::shared_ptr<Pixmap> Rasterize(float scale = 1, bool cache = true);

private:
    bool Parse(std::string svg);

    std::string text;
    std::unique_ptr<SvgDrawing> drawing;
    std::map<float, std::weak_ptr<Pixmap>> pixmaps; // by scale
};

std::shared_ptr<Icon> LoadIcon(const WString& path, int flags = LOAD_DEFAULT);
std::shared_ptr<Icon> LoadIcon(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
