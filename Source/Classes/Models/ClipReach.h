#pragma once

namespace BrelkEngine {

class Model;

/// How far, in the model's space, the clips of its skeleton can carry its skinned meshes beyond their own bounds.
/// Covers every pose between the keyframes and every mixture of clips.
float FindClipReach(const Model& model);

} // namespace BrelkEngine
