#pragma once

#include <memory>

namespace BrelkEngine {
class Face;
}

namespace BrelkEngine::Core {

/// An undirected pair of hull vertices and the faces that meet there.
struct Edge {
    int a = 0;
    int b = 0;
    std::shared_ptr<Face> firstFace;
    std::shared_ptr<Face> secondFace; ///< null when only one face uses the edge
};

} // namespace BrelkEngine::Core
