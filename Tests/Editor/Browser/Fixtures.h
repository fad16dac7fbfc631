#pragma once

#include "Classes/Core/Event.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Images/Pixmap.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/WaitUntil.h"

#include <gmock/gmock.h>

namespace BrelkEngine::Testing {

// As ReadPixel() gives them for an RGBA image.
inline constexpr uint32_t RED = 0xFF0000FF, GREEN = 0xFF00FF00, BLUE = 0xFFFF0000;

inline String SavePicture(const TempFolder& folder, const String& name, uint32_t color, int width = 8, int height = 8) {
    const String path = folder.Write(name, "");
    const auto image = CreatePixmap(width, height);
    image->Fill(color);
    EXPECT_TRUE(image->Save(path, SAVE_QUIET));
    return path;
}

/// Packs the contents of a folder.
inline String Zip(const TempFolder& contents, const String& archive) {
    EXPECT_EQ(std::system(("cd " + contents.Path() + " && zip -qr " + archive + " .").c_str()), 0);
    return archive;
}

template <class Condition>
[[nodiscard]] bool PumpUntil(Condition condition) {
    return WaitUntil([&] {
        while (PeekEvent()) WaitEvent();
        return bool(condition());
    });
}

} // namespace BrelkEngine::Testing
