#include "Classes/Animation/AnimationThreadManager.h"

#include "Classes/Animation/AnimSkeleton.h"
#include "Classes/Core/Report.h"

#include <chrono>

namespace BrelkEngine::Animation {

void AnimationThreadManager::StartPass(std::vector<std::shared_ptr<AnimSkeleton>> skeletons) {
    AddCommand([this, skeletons = std::move(skeletons)] {
        using namespace std::chrono;
        const auto start = steady_clock::now();
        auto result = std::make_shared<AnimationThreadResult>();
        // The main thread waits for an answer, even to a pass that fails.
        Core::ReportExceptions([&] {
            for (const auto& mirror : skeletons)
                if (mirror->Update()) result->skeletons.push_back(mirror->skeleton);
        });
        result->time = static_cast<int>(round<milliseconds>(steady_clock::now() - start).count());
        PostResult(std::move(result));
    });
    Publish();
}

} // namespace BrelkEngine::Animation
