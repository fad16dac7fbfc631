#include "Classes/Terrain/Terrain.h"

#include "Classes/Materials/Material.h"
#include "Classes/Scene/World.h"
#include "Tests/Support/CompareSpeeds.h"

namespace BrelkEngine {
namespace {

/// Raises and paints a sample near two opposite corners, and takes the edits through all that the main thread does for
/// them in a frame.
class Sculptor {
public:
    explicit Sculptor(int size) : terrain(CreateTerrain(world, size, size)) {
        terrain->SetScale(1, 100, 1);
        terrain->SetHeight(0, 0, 1);
        Edit();
        Publish();
    }

    void Edit() {
        const float value = ++edits % 2 ? 0.25f : 0.5f; // changes the bounds of the patch every time
        for (const int place : {20, terrain->resolution.x - 20}) {
            terrain->SetHeight(place, place, value);
            terrain->SetMaterial(place, place, paint, value);
        }
        terrain->UpdateCollision();
        terrain->UpdateRender();
        world->FlushOctreeUpdates();
        world->SyncRenderTransforms();
    }

    void Publish() {
        world->Update();
        world->Render(nullptr, false, 0);
    }

private:
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Terrain> terrain;
    std::shared_ptr<Material> paint = CreateMaterial();
    int edits = 0;
};

/// `ratio` is the cost on 2048 by 2048 samples over that on 256 by 256, and should stay below 2.
void EditTwoCorners(benchmark::State& state) {
    Sculptor large(2048), small(256);
    Testing::CompareSpeeds(state, [&] { large.Edit(); }, [&] { small.Edit(); });
}

BENCHMARK(EditTwoCorners)->Iterations(2000)->Unit(benchmark::kMicrosecond);

} // namespace
} // namespace BrelkEngine
