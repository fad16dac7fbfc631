#pragma once

#include "Classes/Core/String.h"

#include <vector>

namespace BrelkEngine {
class Model;
}

namespace BrelkEngine::Core {

/// What Model::Save() to a file with that extension would not keep of a model and its descendants, as nouns such as
/// "animations". That includes whatever the model's own file has and was not loaded. Empty when nothing would be lost.
/// A save in place of the model's own file leaves the files of its coarser levels beside it.
std::vector<String> FindSaveLosses(const Model& model, const WString& extension, bool isInPlace = false);

} // namespace BrelkEngine::Core
