#include "Classes/Models/Vertex.h"

namespace BrelkEngine {

bool Vertex::operator<(const Vertex& other) const {
    if (position != other.position) return position < other.position;
    if (normal != other.normal) return normal < other.normal;
    if (displacement != other.displacement) return !(displacement >= other.displacement);
    if (texcoords != other.texcoords) return texcoords < other.texcoords;
    if (tangent != other.tangent) return tangent < other.tangent;
    if (bitangent != other.bitangent) return bitangent < other.bitangent;
    if (boneweights != other.boneweights) return boneweights > other.boneweights;
    return boneindices > other.boneindices;
}

} // namespace BrelkEngine
