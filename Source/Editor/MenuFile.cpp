#include "Editor/MenuFile.h"

#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Widgets/Menu.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Editor {

std::shared_ptr<Widget> LoadMenu(const WString& path, const std::shared_ptr<Widget>& parent, int style) {
    return LoadMenu(LoadJson(FindProgramData(path)), parent, style);
}

std::shared_ptr<Widget> BuildMenu(const Json& item, const std::shared_ptr<Widget>& parent, int style) {
    if (!item.is_object() || !parent) return nullptr;
    const auto menu = CreateMenu(JsonToWString(Member(item, "name")).Trim(), parent, style);
    if (!ValueOr(Member(item, "enabled"), true)) menu->Disable();
    if (const Json& kids = Member(item, "kids"); kids.is_array())
        for (const Json& kid : kids) BuildMenu(kid, menu);
    return menu;
}

} // namespace BrelkEngine::Editor
