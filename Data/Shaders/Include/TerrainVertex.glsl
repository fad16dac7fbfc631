// The vertex of a patch mesh, as a point of its terrain's grid.
#include "Terrain.glsl"

layout(location = 0) in vec4 inPosition;

GridPoint ReadGridPoint() {
    int patchNode = DrawNode(gl_InstanceIndex);
    Terrain terrain = Terrain(max(NodeLink(patchNode), 0), DrawMaterial(gl_BaseInstance));
    return GridPoint(round(inPosition.xz) + vec2(NodeLinkData(patchNode) * TerrainPatchSize(terrain.node)), terrain);
}
