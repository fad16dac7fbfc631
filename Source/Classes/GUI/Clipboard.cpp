#include "Classes/GUI/Clipboard.h"

#include "Platform/Desktop/WindowSystem.h"

namespace BrelkEngine {

WString GetClipboardText() {
    auto* system = Desktop::GetWindowSystem();
    return system ? system->GetClipboardText() : std::string();
}

bool SetClipboardText(const WString& text) {
    auto* system = Desktop::GetWindowSystem();
    if (system) system->SetClipboardText(text.ToUtf8());
    return system != nullptr;
}

} // namespace BrelkEngine
