// Lights a surface with a Lambert lobe and a GGX lobe. A light of colour 1 makes a white surface that faces it white.
#ifndef LIGHTING_GLSL
#define LIGHTING_GLSL
#include "Output.glsl"
#include "Shadows.glsl"

const float MIN_ROUGHNESS = 0.05; // below it, the highlight of a light without area falls between the pixels
const float MAX_RADIANCE = 1000.0;

// All colours are linear.
struct Surface {
    vec3 position;
    vec3 geometricNormal;
    vec3 normal;
    vec3 diffuse;
    vec3 reflectance; // specular, seen head-on
    float roughness;  // perceptual
    float occlusion;  // 1 where all indirect light arrives
    vec3 emission;
    float alpha;
    vec3 albedo;     // only for post effects
    float metalness; // only for post effects
};

// What a surface sends towards the eye, or what arrives at it from its surroundings.
struct Radiance {
    vec3 diffuse;
    vec3 specular;
};

void SetMetallicColor(inout Surface surface, vec3 albedo, float metalness) {
    surface.albedo = albedo;
    surface.metalness = metalness;
    surface.diffuse = albedo * (1.0 - metalness);
    surface.reflectance = mix(vec3(0.04), albedo, metalness);
}

// The light of a spot, box or point light that arrives at a point before shadowing, and the direction it comes from.
vec3 IncomingLight(int light, int kind, vec3 position, out vec3 toLight) {
    mat4 matrix = NodeMatrix(light);
    vec3 offset = position - matrix[3].xyz;
    vec3 forward = normalize(matrix[2].xyz);
    toLight = -forward;
    vec2 range = LightRange(light), shape = LightShape(light);
    float strength;
    if (kind == LIGHT_BOX) {
        vec3 local = inverse(mat3(matrix)) * offset;
        strength = float(all(lessThanEqual(abs(local.xy), shape * 0.5)) && local.z >= range.x && local.z <= range.y);
    } else {
        float squaredDistance = max(dot(offset, offset), 1e-8);
        toLight = -offset * inversesqrt(squaredDistance);
        strength = max(1.0 - squaredDistance / (range.y * range.y), 0.0);
        strength *= strength;
        if (kind == LIGHT_SPOT) strength *= smoothstep(shape.x, max(shape.y, shape.x + 1e-4), dot(-toLight, forward));
    }
    return strength * NodeColor(light).rgb;
}

// GGX with height-correlated Smith masking and Schlick's Fresnel term, times pi.
vec3 SpecularLobe(Surface surface, vec3 toEye, vec3 toLight, float nDotV, float nDotL) {
    vec3 halfway = normalize(toEye + toLight);
    float nDotH = max(dot(surface.normal, halfway), 0.0);
    float alpha2 = pow(max(surface.roughness, MIN_ROUGHNESS), 4.0);
    float spread = nDotH * nDotH * (alpha2 - 1.0) + 1.0;
    float masking = nDotL * sqrt(nDotV * nDotV * (1.0 - alpha2) + alpha2) +
                    nDotV * sqrt(nDotL * nDotL * (1.0 - alpha2) + alpha2);
    float grazing = pow(clamp(1.0 - dot(toEye, halfway), 1e-4, 1.0), 5.0);
    return mix(surface.reflectance, vec3(1), grazing) * (0.5 * alpha2 / max(spread * spread * masking, 1e-12));
}

// Adds the light of a cube's specular and diffuse map to `sum`. Their alpha tells what they cover of `remaining`.
void AddProbe(int probe, Surface surface, vec3 reflected, inout Radiance sum, inout vec2 remaining) {
    int specularMap = ProbeSpecularTexture(probe), diffuseMap = ProbeDiffuseTexture(probe);
    if (specularMap < 0 || diffuseMap < 0) return;

    mat4 matrix = NodeMatrix(probe);
    vec3 halfSize = 0.5 * vec3(length(matrix[0]), length(matrix[1]), length(matrix[2]));
    mat3 toUnitCube = inverse(mat3(matrix));
    vec3 offset = surface.position - matrix[3].xyz;
    vec3 local = toUnitCube * offset * 2.0 * halfSize;

    // Each face's value is the distance over which the probe fades in behind it. Walls on the faces still count.
    const float SLACK = 0.01;
    vec3 inside = min((halfSize + SLACK - local) / max(ProbeEvenFaceValues(probe), SLACK),
                      (halfSize + SLACK + local) / max(ProbeOddFaceValues(probe), SLACK));
    float weight = clamp(min(inside.x, min(inside.y, inside.z)), 0.0, 1.0);
    if (weight == 0.0) return;

    // Look up where the reflected ray meets the box, which keeps reflections of a room in their place.
    vec3 ray = toUnitCube * reflected * 2.0 * halfSize;
    vec3 steps = (halfSize - local * sign(ray)) / max(abs(ray), 1e-5);
    vec3 hit = offset + reflected * max(min(steps.x, min(steps.y, steps.z)), 0.0);

    float lastLevel = textureQueryLevels(cubeTextures[nonuniformEXT(specularMap)]) - 1;
    vec4 specular = textureLod(cubeTextures[nonuniformEXT(specularMap)], hit, surface.roughness * lastLevel);
    vec4 diffuse = textureLod(cubeTextures[nonuniformEXT(diffuseMap)], surface.normal, 0.0);
    sum.diffuse += diffuse.rgb * weight * remaining.x;
    sum.specular += specular.rgb * weight * remaining.y;
    remaining *= 1.0 - weight * vec2(diffuse.a, specular.a);
}

// The levels of a specular map run from smooth to rough.
vec3 SampleEnvironment(int index, vec3 direction, float roughness) {
    int map = WorldEnvironmentMap(index);
    if (map < 0) return vec3(0);
    vec3 color = textureLod(cubeTextures[map], direction, roughness * (textureQueryLevels(cubeTextures[map]) - 1)).rgb;
    return (draw.linearMaps & (1 << index)) != 0 ? color : ToLinear(color);
}

// Under even light, a surface reflects reflectance * x + y of it.
vec2 SpecularResponse(float nDotV, float roughness) {
    int table = WorldEnvironmentMap(ENVIRONMENT_BRDF_TABLE);
    return table < 0 ? vec2(1, 0) : textureLod(textures[table], vec2(nDotV, roughness), 0.0).rg;
}

void AddLight(vec3 incoming, Surface surface, vec3 toEye, vec3 toLight, float nDotV, float nDotL, inout Radiance sum) {
    sum.diffuse += incoming;
    sum.specular += incoming * SpecularLobe(surface, toEye, toLight, nDotV, nDotL);
}

Radiance Illuminate(Surface surface, vec3 toEye) {
    float nDotV = clamp(dot(surface.normal, toEye), 1e-3, 1.0);
    vec3 reflected = reflect(-toEye, surface.normal);
    Radiance direct = Radiance(vec3(0), vec3(0)), indirect = direct;
    vec2 uncovered = vec2(1); // by probes: diffuse, specular
    bool withIndirect = (draw.renderFlags & RENDER_DEFER_INDIRECT_LIGHTING) == 0;

    ivec2 near = LightsNear(surface.position);
    for (int i = near.x; i < near.y; ++i) {
        int light = lightGrid[i], kind = LightKind(light);
        if (kind == LIGHT_PROBE) {
            if (withIndirect) AddProbe(light, surface, reflected, indirect, uncovered);
            continue;
        }
        vec3 toLight;
        vec3 incoming = IncomingLight(light, kind, surface.position, toLight);
        float nDotL = min(dot(surface.normal, toLight), 1.0);
        if (nDotL <= 0.0 || incoming == vec3(0)) continue;
        incoming *= nDotL * LightVisibility(light, kind, surface.position, surface.geometricNormal);
        AddLight(incoming, surface, toEye, toLight, nDotV, nDotL, direct);
    }

    // These are the same for the whole draw. In a loop of their own, the GPU reads their records once for many pixels.
    ivec2 suns = DirectionalLights();
    for (int i = suns.x; i < suns.y; ++i) {
        int light = lightGrid[i];
        vec3 toLight = -normalize(NodeMatrix(light)[2].xyz);
        float nDotL = min(dot(surface.normal, toLight), 1.0);
        if (nDotL <= 0.0) continue;
        vec3 incoming = nDotL * SunVisibility(light, surface.position, surface.geometricNormal) * NodeColor(light).rgb;
        AddLight(incoming, surface, toEye, toLight, nDotV, nDotL, direct);
    }

    if (withIndirect) {
        vec3 ambient = WorldAmbientLight();
        indirect.diffuse += ambient + uncovered.x * SampleEnvironment(ENVIRONMENT_DIFFUSE, surface.normal, 0.0);
        indirect.specular += ambient + uncovered.y * SampleEnvironment(ENVIRONMENT_SPECULAR, reflected, surface.roughness);
    }

    // A rough lobe loses what bounces more than once. Give that back, and leave the diffuse lobe what is not reflected.
    vec2 response = SpecularResponse(nDotV, surface.roughness);
    vec3 bounces = 1.0 + surface.reflectance * (1.0 / max(response.x + response.y, 0.1) - 1.0);
    vec3 reflectedShare = min((surface.reflectance * response.x + response.y) * bounces, 1.0);
    return Radiance(surface.diffuse * (1.0 - reflectedShare) * (direct.diffuse + indirect.diffuse * surface.occlusion),
                    direct.specular * bounces + indirect.specular * surface.occlusion * reflectedShare);
}

// Whether something opaque stands in front of this surface where the pixel at `offset` from here is.
bool IsHiddenAt(vec2 offset) {
    ivec2 texel = clamp(ivec2(gl_FragCoord.xy + offset), ivec2(0), draw.targetSize - 1);
    return draw.depthTexture >= 0 && texelFetch(textures[draw.depthTexture], texel, 0).r < gl_FragCoord.z;
}

// For Refraction.frag: how far the scene behind is shifted, as a share of the target's height, and how blurred it is.
vec4 DescribeRefraction(Surface surface, int material) {
    float bend = materials[material].refractionStrength * (1.0 - 1.0 / max(materials[material].refractionIndex, 0.1));
    vec3 seen = mat3(CameraView(draw.camera)) * surface.normal;
    vec2 shift = vec2(-seen.x, seen.y) * bend;
    float presence = smoothstep(0.0, 0.1, surface.alpha); // texels that are cut out bend nothing

    // What stands in front of the surface is not seen through it. The shift ends at the edge of that, and spans whole
    // pixels there, lest the filter mixes in what it must not.
    const float SMALLEST_STEP = 1.0 / 64.0;
    if (IsHiddenAt(shift * draw.targetSize.y)) {
        float share = 0.0;
        for (float part = 0.5; part >= SMALLEST_STEP; part *= 0.5)
            if (!IsHiddenAt(trunc(shift * draw.targetSize.y * (share + part)))) share += part;
        shift = trunc(shift * draw.targetSize.y * share) / draw.targetSize.y;
    }
    return vec4(shift, bend == 0.0 ? 0.0 : surface.roughness, presence);
}

// Lights the surface and fills every output.
void WriteLit(Surface surface, int material) {
    vec3 toEye = draw.projectionMode == PROJECTION_ORTHOGRAPHIC ? -NodeMatrix(draw.camera)[2].xyz
                                                                : NodePosition(draw.camera) - surface.position;
    Radiance radiance = Illuminate(surface, normalize(toEye));
    vec3 specular = min(radiance.specular, MAX_RADIANCE);
    outColor = vec4(FinishColor(ToSrgb(radiance.diffuse + specular + surface.emission)), 1);

    float alpha = 1.0;
    if (draw.transparent != 0) {
        // Glass reflects however clear it is, but a texel that is cut out does not.
        alpha = clamp(surface.alpha, 0.0, 1.0);
        vec3 glint = FinishColor(ToSrgb(specular)) * min(specular, 1.0) * smoothstep(0.0, 0.1, alpha);
        outColor = vec4(mix(glint, outColor.rgb, alpha), alpha);
    }
    vec3 albedo = NeedsSurfaceImages() ? ToSrgb(surface.albedo) : vec3(0);
    WriteSurfaceImages(surface.position, surface.normal, albedo, surface.metalness, surface.roughness, alpha);
    if (IsRefractionPass()) outImage1 = DescribeRefraction(surface, material);
}

#endif
