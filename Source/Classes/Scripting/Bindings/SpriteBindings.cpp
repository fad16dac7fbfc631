#include "Classes/Images/Font.h"
#include "Classes/Models/Sprite.h"
#include "Classes/Scene/World.h"
#include "Classes/Scene/WorldInterface.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {

void BindSprites() {
    Class<Sprite, Entity>("Sprite").Method("SetClipRegion", &Sprite::SetClipRegion);

    Function("CreateInterface", [](const std::shared_ptr<World>& world, const std::shared_ptr<Font>& font,
                                   const iVec2& size) { return CreateInterface(world, font, size); });
}

} // namespace BrelkEngine::Lua
