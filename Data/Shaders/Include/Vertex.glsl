// The vertex stage of models. Define SKINNED for meshes with bones, and DEPTH_ONLY or PATCH when no fragment shader
// follows directly.
#extension GL_EXT_multiview : require
#include "Geometry.glsl"

layout(location = 0) in vec4 inPosition;
layout(location = 1) in vec4 inTexCoords; // in z and w the axis of displacement, or the colour of a skinned vertex
layout(location = 2) in vec4 inFrame; // turns +Z into the normal
layout(location = 3) in uvec4 inBonesOrColor;
layout(location = 4) in vec4 inWeights; // of three bones, then of the displacement

#if defined(PATCH)
layout(location = 0) out Corner corner;
#else
invariant gl_Position; // the main pass compares its depth for equality with the pre-pass's
#if !defined(DEPTH_ONLY)
#define VARYING out
#include "Varyings.glsl"
#endif
#endif

// A bone is two texels: translation and scale, then rotation.
void Pose(int bones, int skeleton, vec4 weights, inout vec3 position, inout vec3 normal) {
    vec3 posedPosition = vec3(0), posedNormal = vec3(0);
    for (int i = 0; i < 4; ++i) {
        ivec2 texel = ivec2(2 * inBonesOrColor[i], skeleton);
        vec4 placement = texelFetch(textures[bones], texel, 0);
        vec4 rotation = texelFetch(textures[bones], texel + ivec2(1, 0), 0);
        rotation *= inversesqrt(max(dot(rotation, rotation), 1e-8));
        posedPosition += weights[i] * (Rotate(rotation, position) * placement.w + placement.xyz);
        posedNormal += weights[i] * Rotate(rotation, normal);
    }
    position = posedPosition;
    normal = posedNormal;
}

// Vertices glide from one update to the next in a straight line, as the nodes do that are attached to the bones.
void Skin(int skeleton, inout vec3 position, inout vec3 normal) {
    vec4 weights = vec4(inWeights.xyz, max(1.0 - inWeights.x - inWeights.y - inWeights.z, 0.0));
    if (skeleton < 0 || weights.x == 0.0) return;
    weights /= dot(weights, vec4(1));

    vec3 formerPosition = position, formerNormal = normal;
    Pose(draw.skeletonTexture, skeleton, weights, position, normal);
    float share = WorldInterpolation();
    if (share >= 1.0 || draw.previousSkeletonTexture == draw.skeletonTexture) return;
    Pose(draw.previousSkeletonTexture, skeleton, weights, formerPosition, formerNormal);
    position = mix(formerPosition, position, share);
    normal = mix(formerNormal, normal, share);
}

// Each number holds two bytes.
vec4 SkinnedColor() {
    vec2 greenAlpha = floor(inTexCoords.zw / 256.0), redBlue = inTexCoords.zw - 256.0 * greenAlpha;
    return vec4(redBlue.x, greenAlpha.x, redBlue.y, greenAlpha.y) / 255.0;
}

Corner ReadCorner() {
    Corner result;
    result.node = DrawNode(gl_InstanceIndex);
    result.material = DrawMaterial(gl_BaseInstance);
    result.color = NodeColor(result.node) * materials[result.material].color;

    vec3 position = inPosition.xyz;
    vec3 normal = Rotate(normalize(inFrame), vec3(0, 0, 1));
#ifdef SKINNED
    Skin(NodeSkeleton(result.node), position, normal);
    result.color *= SkinnedColor();
#else
    result.color *= vec4(inBonesOrColor) / 255.0;
#endif

    mat4 matrix = NodeMatrix(result.node);
    mat3 normalMatrix = NormalMatrix(matrix);
    result.position = (matrix * vec4(position, 1)).xyz;
    result.normal = normalize(normalMatrix * normal);

#if defined(PATCH)
#ifdef SKINNED
    vec3 axis = normal;
#else
    vec3 axis = UnfoldDirection(inTexCoords.zw);
#endif
    result.displacement = normalize(normalMatrix * axis) * inWeights.w * length(mat3(matrix) * axis);
    result.seam = uint(inPosition.w);
#endif

    vec4 mapping = NodeTextureMapping(result.node);
    result.texCoords = inTexCoords.xy * mapping.xy + mapping.zw;
    return result;
}

void main() {
    Corner placed = ReadCorner();
#if defined(PATCH)
    corner = placed;
#else
    gl_Position = ToClipSpace(placed.position, MULTIVIEW ? gl_ViewIndex : 0);
    if (POINTS) gl_PointSize = 1.0;
#if !defined(DEPTH_ONLY)
    fragment.position = placed.position;
    fragment.normal = placed.normal;
    fragment.texCoords = placed.texCoords;
    fragment.color = placed.color;
    fragment.material = placed.material;
    fragment.node = placed.node;
#endif
#endif
}
