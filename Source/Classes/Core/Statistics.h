#pragma once

#include <algorithm>
#include <cstdint>

namespace BrelkEngine {

/// What the animation threads did in one update. Times are milliseconds.
struct AnimationStats {
    float smoothedtime = 0; ///< Moving average of `time`; decides how many threads the next pass gets.
    int time = 0;           ///< Summed over the threads.
    int threads = 0;
    int skeletons = 0;
    int bones = 0;

    /// Zeroes everything but the moving average.
    void Reset() { *this = {.smoothedtime = smoothedtime}; }

    void Accumulate(const AnimationStats& other) { time += other.time; }

    /// Folds `time` into the moving average.
    void Smooth() {
        constexpr float WEIGHT = 0.25f;
        smoothedtime = smoothedtime == 0 ? time : WEIGHT * time + (1 - WEIGHT) * smoothedtime;
    }
};

/// What one physics step did. Times are milliseconds.
struct PhysicsStats {
    int physicstime = 0;
    int substeps = 0;
    int iterations = 0;
    int collisions = 0;
    int activebodies = 0;
    int activejoints = 0;
    int particletime = 0;
    int particles = 0;
    int threads = 0;

    void Reset() { *this = {}; }
};

/// What culling and drawing one frame took. Times are milliseconds.
struct RenderStats {
    int cameras = 0;
    int meshbatches = 0;
    int pipelines = 0;
    int polygons = 0;
    int vertices = 0;
    int instances = 0;
    int shadows = 0;
    int shadowpolygons = 0;
    int cullingtime = 0;
    int rendertime = 0;
    unsigned framerate = 0; ///< Frames per second, measured about once a second.
    uint64_t vram = 0;      ///< Bytes.

    /// Zeroes everything but the frame rate.
    void Reset() { *this = {.framerate = framerate}; }

    /// Adds the counts and times, and keeps the larger memory figure and this record's frame rate.
    void Accumulate(const RenderStats& other) {
        cameras += other.cameras;
        meshbatches += other.meshbatches;
        pipelines += other.pipelines;
        polygons += other.polygons;
        vertices += other.vertices;
        instances += other.instances;
        shadows += other.shadows;
        shadowpolygons += other.shadowpolygons;
        cullingtime += other.cullingtime;
        rendertime += other.rendertime;
        vram = std::max(vram, other.vram);
    }
};

} // namespace BrelkEngine
