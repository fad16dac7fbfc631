#pragma once

namespace BrelkEngine {

class Object;

/// When the objects that scripts own end. Lua ends what scripts have let go of by itself, little by little, except for
/// objects that refer to each other in a circle or that the engine keeps handing to scripts. Lua::CollectGarbage() ends
/// those too.
namespace Lua {

/// Calls CollectGarbage() when scripts own many more objects than after the last time. For the loops of frames and
/// events, at a point where no engine code holds objects.
void CollectGarbageWhenDue();

/// Whether scripts alone owned the object and have let go of it, so that it ends as soon as Lua gets to its finalizer.
/// `borrowers` is the number of shared pointers that the caller's own work holds. Calling a method of such an object
/// would keep it alive. False for an object without script fields.
bool IsDropped(const Object& object, int borrowers);

} // namespace Lua
} // namespace BrelkEngine
