#include "Classes/Rendering/RenderParticleSystem.h"

#include "Classes/Core/Report.h"
#include "Classes/Culling/MeshGeometry.h"
#include "Classes/Rendering/RenderMesh.h"

namespace BrelkEngine::Render {

void RenderParticleSystem::SetParticles(const std::vector<ParticleRecord>& records) {
    Assert(records.size() <= maxParticles);
    pendingParticles = records;
    RequestRefresh();
}

void RenderParticleSystem::UpdateRecord() {
    NodeRecord record = GetNodeRecord();
    record.flags |= NODE_PARTICLES << NODE_FLAGS_SHIFT;
    const auto& mesh = GetFirstMesh();
    record.link = mesh && mesh->GetGeometry() ? int32_t(mesh->GetGeometry()->vertices.first) : 0;
    WriteRecord(&record, sizeof record);

    if (pendingParticles.empty()) return;
    WriteRecord(pendingParticles.data(), pendingParticles.size() * sizeof(ParticleRecord), 1);
    pendingParticles.clear();
}

} // namespace BrelkEngine::Render
