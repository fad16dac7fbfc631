#pragma once

#include "Classes/Math/Vector.h"

#include <array>
#include <cstdint>
#include <cstring>
#include <limits>
#include <string>

namespace BrelkEngine::Core {

enum GLTFComponentType : int {
    GLTF_BYTE = 5120,
    GLTF_UNSIGNED_BYTE = 5121,
    GLTF_SHORT = 5122,
    GLTF_UNSIGNED_SHORT = 5123,
    GLTF_INT = 5124,
    GLTF_UNSIGNED_INT = 5125,
    GLTF_FLOAT = 5126,
};

/// In bytes; 0 for an unknown type.
constexpr size_t GetComponentSize(GLTFComponentType type) {
    if (type < GLTF_BYTE || type > GLTF_FLOAT) return 0;
    return type < GLTF_SHORT ? 1 : type < GLTF_INT ? 2 : 4;
}

/// Says where an array lies in a buffer view and what its elements are.
struct GLTFAccessor {
    int bufferView = -1;
    uint64_t byteOffset = 0;
    GLTFComponentType componentType = {};
    uint32_t count = 0;
    std::string type; ///< "SCALAR", "VEC3", "MAT4"...

    /// Positions, normals and texture coordinates that are integers are no fractions, as the quantization extension
    /// allows. Without it, many exporters only forget to say that they are.
    bool holdsWholeNumbers = false;
};

/// The elements of an accessor, known to lie inside their buffer. Valid as long as the document that gave them.
struct GLTFElements {
    const uint8_t* data = nullptr;
    size_t count = 0;
    size_t stride = 0;
    int components = 0;
    GLTFComponentType componentType = {};
    bool isFraction = true; ///< Whether integers stand for fractions of their type's range.

    /// Components that the element lacks are 0.
    Vec4 GetFloats(size_t element) const {
        const auto get = [&](int component) { return component < components ? GetFloat(element, component) : 0; };
        return {get(0), get(1), get(2), get(3)};
    }

    float GetFloat(size_t element, int component) const {
        if (componentType == GLTF_FLOAT) return Get<float>(element, component);
        switch (componentType) {
        case GLTF_BYTE: return Scale(Get<int8_t>(element, component));
        case GLTF_UNSIGNED_BYTE: return Scale(Get<uint8_t>(element, component));
        case GLTF_SHORT: return Scale(Get<int16_t>(element, component));
        case GLTF_UNSIGNED_SHORT: return Scale(Get<uint16_t>(element, component));
        default: return 0;
        }
    }

    /// 0 for floats and for a component that the element lacks.
    uint32_t GetInteger(size_t element, int component = 0) const {
        if (component >= components || componentType == GLTF_FLOAT) return 0;
        switch (GetComponentSize(componentType)) {
        case 1: return Get<uint8_t>(element, component);
        case 2: return Get<uint16_t>(element, component);
        default: return Get<uint32_t>(element, component);
        }
    }

private:
    template <class T>
    T Get(size_t element, int component) const {
        T value;
        std::memcpy(&value, data + element * stride + component * sizeof(T), sizeof(T));
        return value;
    }

    template <class T>
    float Scale(T value) const {
        if (!isFraction) return value;
        return static_cast<float>(Max(value / double(std::numeric_limits<T>::max()), -1.0));
    }
};

} // namespace BrelkEngine::Core
