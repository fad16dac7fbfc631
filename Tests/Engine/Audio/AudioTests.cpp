#include "Classes/Audio/AudioDevice.h"
#include "Classes/Audio/AudioFilter.h"
#include "Classes/Audio/Sound.h"
#include "Classes/Audio/Speaker.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Binding.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"
#include "Tests/Support/WaitUntil.h"

#include <gmock/gmock.h>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;

namespace {

constexpr int RATE = 22050;

struct Recording {
    double left = 0, right = 0; ///< Peak levels.
    double seconds = 0;         ///< From the first audible sample to the last.
    double hertz = 0;
};

/// Plays through OpenAL Soft's wave writer, which reads its settings once per process.
struct Sounds : testing::Test {
    static const TempFolder& Folder() {
        static const TempFolder folder;
        return folder;
    }

    Sounds() {
        const String settings = "[general]\nchannels=stereo\nsample-type=float32\nfrequency=" + String(RATE) +
                                "\n[wave]\nfile=" + Folder() / "output.wav" + "\n";
        setenv("ALSOFT_CONF", Folder().Write("alsoft.conf", settings).c_str(), true);
        setenv("ALSOFT_DRIVERS", "wave", true);
    }
    ~Sounds() override { ShutdownAudio(); }

    static String Synthesize(const String& format, const String& signal) {
        const String path = Folder() / "tone.wav";
        EXPECT_EQ(std::system(("sox -n " + format + " " + path + " synth " + signal).c_str()), 0);
        return path;
    }

    static std::shared_ptr<Sound> Tone(const String& seconds) {
        return LoadSound(Synthesize("-r 22050 -b 16 -c 1", seconds + " sine 440 gain -6"), LOAD_UNMANAGED);
    }

    static void PlayOut(Speaker& speaker) {
        ASSERT_TRUE(WaitUntil([&] { return speaker.GetState() == SPEAKER_STOPPED; }));
    }

    /// Lets the mixer run on for that long, closes the device and measures what it wrote.
    static Recording Finish(const String& seconds = "0.05") {
        const auto clock = CreateSpeaker(Tone(seconds));
        clock->SetVolume(0);
        clock->Play();
        PlayOut(*clock);
        ShutdownAudio();

        const std::string file = ReadBytes(Folder() / "output.wav");
        std::vector<std::array<float, 2>> frames((file.size() - file.find("data") - 8) / 8);
        std::memcpy(frames.data(), file.data() + file.find("data") + 8, frames.size() * 8);
        Recording recording;
        int first = 0, last = 0, cycles = 0;
        for (int i = 1; i < std::ssize(frames); ++i) {
            const auto [left, right] = frames[i];
            recording.left = std::max<double>(recording.left, left);
            recording.right = std::max<double>(recording.right, right);
            constexpr float AUDIBLE = 0.001f;
            if (left + right < AUDIBLE || frames[i - 1][0] + frames[i - 1][1] >= AUDIBLE) continue;
            if (cycles++ == 0) first = i;
            last = i;
        }
        recording.seconds = double(last - first) / RATE;
        recording.hertz = (cycles - 1) / recording.seconds;
        return recording;
    }

    /// With the listener at (100, 0, 0), looking along +X, so that +Z is to its left.
    static Recording HearFrom(const Vec3& position, float pitch = 1) {
        const auto world = CreateWorld();
        const auto ears = CreatePivot(world), emitter = CreatePivot(world);
        ears->SetPosition(100, 0, 0);
        ears->SetWorldReference();
        const auto tone = Tone("0.2"); // opens the device
        ears->SetRotation(0, 90, 0);
        emitter->SetPosition(position);
        if (const auto speaker = emitter->EmitSound(tone, 10, 1, pitch)) PlayOut(*speaker);
        return Finish();
    }
};

/// As the globals of a small game, which end after the engine's own: the world first.
struct {
    std::shared_ptr<Entity> camera, player;
    std::shared_ptr<World> world;
} game;

} // namespace

TEST_F(Sounds, ASpeakerOnTheLeftIsLouderOnTheLeftAndFadesWithDistance) {
    const Recording near = HearFrom({100, 0, 2}), far = HearFrom({100, 0, 8}), beyond = HearFrom({100, 0, 12});
    EXPECT_GT(near.left, 3 * near.right);
    EXPECT_NEAR(far.left / near.left, 0.25, 0.03);
    EXPECT_LT(beyond.left, 1e-4);
}

TEST_F(Sounds, TheEarsAreAlwaysWhereTheListenerIs) {
    const auto world = CreateWorld(), menu = CreateWorld();
    const auto player = CreatePivot(world), camera = CreatePivot(world), pointer = CreatePivot(menu);
    const auto tone = Tone("0.1");
    player->SetMass(1);
    player->SetVelocity(5, 0, 0);
    camera->SetParent(player);
    camera->SetPosition(0, 1.6f, 0);
    camera->SetWorldReference();
    const std::pair<const char*, std::function<void()>> moves[] = {
        {"by physics", [&] { world->Update(), world->Update(), world->Update(); }},
        {"by the game", [&] { camera->Move(0, 0, 90); }},
        {"in a paused world", [&] { world->Pause(), player->Move(70, 0, 0); }},
        {"beside a world that is not shown", [&] { pointer->SetWorldReference(), pointer->Move(1, 0, 0); }},
    };
    for (const auto& [way, move] : moves) {
        move();
        EXPECT_GT(camera->GetPosition(true).x, 0) << way;
        EXPECT_EQ(GetAudioListenerPosition(), camera->GetPosition(true)) << way;
    }
    menu->Update();
    EXPECT_EQ(GetAudioListenerPosition(), pointer->GetPosition());
}

TEST_F(Sounds, TheListenerMayOutliveItsWorldAtExit) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto play = [] {
        auto& [camera, player, world] = game;
        world = CreateWorld();
        camera = CreatePivot(world);
        player = CreatePivot(world);
        camera->SetParent(player);
        camera->SetWorldReference();
        std::exit(0);
    };
    EXPECT_EXIT(play(), testing::ExitedWithCode(0), "");
}

TEST_F(Sounds, PitchChangesFrequencyAndLength) {
    const Recording recording = HearFrom({102, 0, 0}, 2);
    EXPECT_NEAR(recording.hertz, 880, 30);
    EXPECT_NEAR(recording.seconds, 0.1, 0.02);
}

TEST_F(Sounds, ResumeGoesOnWherePauseStopped) {
    const auto speaker = CreateSpeaker(Tone("20"));
    speaker->SetTime(19.5f);
    speaker->SetPitch(0.01f); // leaves time to pause on a loaded machine
    speaker->Play();
    speaker->Pause();
    EXPECT_EQ(speaker->GetState(), SPEAKER_PAUSED);
    speaker->SetPitch(1);
    speaker->Resume();
    PlayOut(*speaker);
    const Recording recording = Finish();
    EXPECT_NEAR(recording.hertz * recording.seconds, 0.5 * 440, 20);
}

TEST_F(Sounds, ResumeStartsNothingThatHadEnded) {
    const auto tone = Tone("0.05");
    const auto ended = CreateSpeaker(tone), wasFar = CreateSpeaker(tone), unused = CreateSpeaker(tone);
    ended->Play();
    PlayOut(*ended);
    wasFar->SetRange(10);
    wasFar->SetPosition({50, 0, 0});
    wasFar->Play();
    wasFar->SetPosition({});
    const auto world = CreateWorld();
    auto car = CreatePivot(world);
    const auto engine = car->EmitSound(tone, 0, 1, 1, true);
    car->Remove();
    car.reset();
    for (const auto& speaker : {ended, wasFar, engine, unused}) {
        speaker->Pause();
        speaker->Resume();
        EXPECT_EQ(speaker->IsSounding(), speaker == unused);
    }
}

TEST_F(Sounds, ReverbLeavesATail) {
    const auto speaker = CreateSpeaker(Tone("0.1"));
    const auto filter = LoadAudioFilter(
        Folder().Write("hall.json", R"({"audioFilter": {"type": 32768, "DecayTime": 4, "Gain": 1.0}})"));
    ASSERT_TRUE(filter);
    speaker->SetFilter(filter);
    speaker->Play();
    EXPECT_GT(Finish("0.8").seconds, 0.6);

    EXPECT_FALSE(LoadAudioFilter(Folder().Write("bad.json", R"({"audioFilter": {"type": 4.0}})")));
    EXPECT_FALSE(LoadAudioFilter(Folder() / "missing.json"));
    EXPECT_NE(CreateReverbEffect({}), 0u);
}

TEST_F(Sounds, EachOfManyRoomsMayHaveItsReverb) {
    const auto music = CreateSpeaker();
    const String room = Folder().Write("room.json", R"({"audioFilter": {"type": 32768}})");
    for (int i = 0; i < 100; ++i) {
        auto reverb = LoadAudioFilter(room, LOAD_UNMANAGED);
        ASSERT_TRUE(reverb) << i;
        music->SetFilter(std::move(reverb));
    }
}

TEST_F(Sounds, HeadphonesMayBeSwitchedAfterALevelWithReverb) {
    const String hall = Folder().Write("hall.json", R"({"audioFilter": {"type": 32768}})");
    for (const bool on : {true, false}) {
        EXPECT_TRUE(LoadAudioFilter(hall)); // and is let go
        EXPECT_TRUE(SetHRTF(on));
    }
}

TEST_F(Sounds, FilteredSoundsFadeWithDistanceToo) {
    const auto filter = LoadAudioFilter(Folder().Write("echo.json", R"({"audioFilter": {"type": 4}})"));
    const auto speaker = CreateSpeaker(Tone("0.3"));
    speaker->SetFilter(filter);
    speaker->SetRange(10);
    speaker->SetPosition({0, 0, 9.9f});
    speaker->Play();
    PlayOut(*speaker);
    const Recording recording = Finish();
    EXPECT_GT(recording.left, 1e-3);
    EXPECT_LT(recording.left, 0.02);
}

TEST_F(Sounds, APlayedSoundLivesUntilItEnds) {
    auto sound = Tone("0.1");
    const std::weak_ptr<Sound> watched = sound;
    const auto speaker = sound->Play();
    EXPECT_EQ(sound->Play(), speaker);
    sound = nullptr;
    EXPECT_FALSE(watched.expired());
    PlayOut(*speaker);
    CreateWorld()->Update();
    EXPECT_TRUE(watched.expired());
}

TEST_F(Sounds, ASoundWithoutARangePlaysAtTheListener) {
    const auto world = CreateWorld();
    const auto ears = CreatePivot(world);
    ears->SetPosition(10, 0, 0);
    ears->SetWorldReference();
    const auto tone = Tone("0.1");
    world->Update();
    PlayOut(*tone->Play());
    const auto speaker = CreateSpeaker(tone);
    speaker->SetPosition({0, 0, 90});
    speaker->Play();
    PlayOut(*speaker);
    const Recording recording = Finish();
    EXPECT_GT(recording.left, 0.1);
    EXPECT_NEAR(recording.left, recording.right, 0.01);
}

TEST_F(Sounds, AnEmitterThatStopsLosesItsDopplerShift) {
    for (const bool stops : {false, true}) {
        const auto world = CreateWorld();
        const auto emitter = CreatePivot(world);
        emitter->SetGravityMode(false);
        emitter->SetDamping(0, 0);
        emitter->SetMass(1);
        emitter->SetVelocity(0, 0, -100); // towards the listener, at a third of the speed of sound
        emitter->SetPosition(0, 0, 300);
        const auto speaker = emitter->EmitSound(Tone("0.3"), 1000);
        speaker->Pause();
        for (int i = 0; i < 3; ++i) world->Update(1000);
        if (stops) emitter->SetMass(0);
        speaker->Play();
        PlayOut(*speaker);
        EXPECT_NEAR(Finish().hertz, stops ? 440 : 440 * 343.3 / 243.3, 15) << stops;
    }
}

TEST_F(Sounds, AKeptSpeakerPlaysAgainWhereItsEmitterIsByThen) {
    const auto world = CreateWorld();
    const auto gun = CreatePivot(world);
    gun->SetPosition(5, 0, 0);
    const auto shot = gun->EmitSound(Tone("0.1"), 10, 0);
    PlayOut(*shot);
    for (int i = 0; i < 10; ++i) gun->Move(-1, 0, 0);
    shot->SetVolume(1);
    shot->Play();
    gun->Move(0, 0, 0.1f);
    PlayOut(*shot);
    const Recording recording = Finish();
    EXPECT_GT(recording.left, 0.1);
    EXPECT_LT(recording.right, 0.01);
}

TEST_F(Sounds, SpeakersThatHavePlayedOutLeaveTheirSourcesToOthers) {
    const auto world = CreateWorld();
    const auto tone = Tone("0.01");
    std::vector<std::shared_ptr<Entity>> emitters;
    std::vector<std::shared_ptr<Speaker>> held;
    for (int i = 0; i < 300; ++i) {
        const auto emitter = emitters.emplace_back(CreatePivot(world));
        std::shared_ptr<Speaker> speaker;
        ASSERT_TRUE(WaitUntil([&] { return speaker = i % 2 ? emitter->EmitSound(tone) : CreateSpeaker(tone); })) << i;
        if (i % 2 == 0) held.push_back(speaker);
        speaker->SetPitch(2);
        speaker->Play();
    }
    PlayOut(*emitters.back()->EmitSound(tone));
    EXPECT_TRUE(CreateSpeaker());
    const auto longer = Tone("0.1");
    EXPECT_TRUE(longer->Play());

    held.front()->SetSound(longer); // it takes a source again, with its old settings
    held.front()->Play();
    EXPECT_EQ(held.front()->GetState(), SPEAKER_PLAYING);
    PlayOut(*held.front());
}

TEST_F(Sounds, SourcesGoToWhatCanBeHeard) {
    const auto world = CreateWorld();
    const auto ears = CreatePivot(world);
    ears->SetWorldReference();
    const auto crackle = Tone("3");
    std::vector<std::shared_ptr<Entity>> torches;
    std::vector<std::shared_ptr<Speaker>> speakers;
    for (int i = 0; i < 400; ++i) {
        const auto torch = torches.emplace_back(CreatePivot(world));
        torch->SetPosition(i * 5.0f, 0, 0);
        ASSERT_TRUE(speakers.emplace_back(torch->EmitSound(crackle, 10, 1, 1, true))) << i;
    }
    for (const int place : {399, 0, 200}) {
        ears->SetPosition(place * 5.0f, 0, 0);
        world->Update();
        for (int i = 0; i < 400; ++i) {
            EXPECT_EQ(speakers[i]->GetState(), SPEAKER_PLAYING) << i;
            if (abs(i - place) < 2) {
                EXPECT_NE(speakers[i]->GetSource(), 0u) << i << " from " << place;
            }
        }
    }

    // One that has been silent goes on where it would be by now.
    speakers[0]->SetTime(1);
    ASSERT_TRUE(WaitUntil([&] { return speakers[0]->GetTime() > 1.1f; }));
    ears->SetPosition(0, 0, 0);
    world->Update();
    EXPECT_GT(speakers[0]->GetTime(), 1);
    speakers[0]->SetLooping(false);
    ears->SetPosition(999, 0, 0);
    PlayOut(*speakers[0]);
}

TEST_F(Sounds, EndWithARemovedEntityButForItsLastCry) {
    const auto world = CreateWorld();
    const auto tone = Tone("5");
    const auto monster = CreatePivot(world), engine = CreatePivot(world);
    engine->SetParent(monster);
    const auto cry = monster->EmitSound(tone), hum = monster->EmitSound(tone, 50, 1, 1, true),
               rattle = engine->EmitSound(tone);
    ASSERT_TRUE(cry && hum && rattle);
    hum->Stop();
    monster->Move(1, 0, 0);
    hum->Play();
    monster->Remove();
    EXPECT_EQ(cry->GetState(), SPEAKER_PLAYING);
    EXPECT_EQ(hum->GetState(), SPEAKER_STOPPED);
    EXPECT_EQ(rattle->GetState(), SPEAKER_STOPPED);
}

TEST_F(Sounds, PausedOnesThatOnlyTheirEntityHoldsGoOnAfterItHasMoved) {
    const auto world = CreateWorld();
    const auto car = CreatePivot(world);
    const auto tone = Tone("5");
    car->EmitSound(tone);
    car->EmitSound(tone, 50, 1, 1, true);
    const auto radio = car->EmitSound(tone, 50, 1, 1, true);
    PlayOut(*car->EmitSound(Tone("0.01")));
    radio->Stop();
    for (const auto& speaker : car->GetSpeakers()) speaker->Pause();
    car->Move(1, 0, 0);
    ASSERT_EQ(car->GetSpeakers().size(), 2);
    for (const auto& speaker : car->GetSpeakers()) {
        speaker->Resume();
        EXPECT_TRUE(speaker->IsSounding());
    }
}

TEST_F(Sounds, SilentSpeakersOfStillEntitiesGiveTheirSourcesBack) {
    const auto world = CreateWorld();
    const auto tone = Tone("0.01");
    std::vector<std::shared_ptr<Entity>> emitters;
    for (const float distance : {0.0f, 50.0f}) { // played out, and never started
        for (int i = 0; i < 600; ++i) {
            const auto emitter = emitters.emplace_back(CreatePivot(world));
            emitter->SetPosition(distance, 0, 0);
            ASSERT_TRUE(WaitUntil([&] { return emitter->EmitSound(tone, 10, 1, 1, false, false) != nullptr; })) << i;
        }
    }
}

TEST_F(Sounds, ForeignWaveFilesLoadWithTheirLength) {
    const std::pair<const char*, SoundFormat> cases[] = {
        {"-r 8001 -b 8 -c 1", SOUND_MONO8},
        {"-r 11025 -b 8 -c 2", SOUND_STEREO8},
        {"-r 48000 -b 16 -c 1", SOUND_MONO16},
        {"-r 44100 -b 16 -c 2", SOUND_STEREO16},
    };
    for (const auto& [options, format] : cases) {
        const auto sound = LoadSound(Synthesize(options, "1 sine 440"));
        ASSERT_TRUE(sound) << options;
        EXPECT_EQ(sound->GetFormat(), format);
        EXPECT_NEAR(sound->Length(), 1, 1e-3);
    }
    PrintCapture printed;
    EXPECT_FALSE(LoadSound(Synthesize("-r 8000 -b 24 -c 1", "0.1 sine 440")));
    EXPECT_TRUE(printed.Contains("Error: Unsupported bit rate 24."));
    EXPECT_FALSE(LoadSound(Synthesize("-r 8000 -e mu-law -c 1", "0.1 sine 440")));
    EXPECT_TRUE(printed.Contains("Error: Unsupported audio encoding 7."));
}

TEST_F(Sounds, OddAndDamagedWaveFilesLoadWhatIsThere) {
    using namespace std::string_literals;
    const std::string file = ReadBytes(Synthesize("-r 8000 -b 16 -c 1", "1 sine 440"));
    const std::string head = file.substr(0, 12), format = file.substr(12, 24), data = file.substr(36);
    const std::pair<std::string, float> cases[] = {
        {head + format + "note\1\0\0\0x\0"s + data, 1},
        {head + format + "note\1\0\0\0x"s + data, 1},
        {head + data + format, 1},
        {file.substr(0, 44 + 4001), 0.25f},
        {head + format + "data\xFF\xFF\xFF\xFF" + std::string(800, 0), 0.05f},
        {head + format, -1},
        {head + data, -1},
        {file.substr(0, 26), -1},
    };
    for (const auto& [bytes, length] : cases) {
        const auto sound = LoadSound(Folder().Write("odd.wav", bytes));
        EXPECT_FLOAT_EQ(sound ? sound->Length() : -1, length);
    }
}

TEST_F(Sounds, ScriptsPlaySounds) {
    EXPECT_TRUE(RunLua("local sound = LoadSound('" + Synthesize("-r 8000 -b 8 -c 1", "60 sine 440") + R"(')
        local speaker = CreatePivot(CreateWorld()):EmitSound(sound)
        assert(speaker:GetState() == SPEAKER_PLAYING and sound:Copy():Length() == 60)
        speaker:SetSound(nil)
        speaker:Play()
        assert(speaker:Copy():GetState() == SPEAKER_STOPPED))"));
}

TEST_F(Sounds, DroppedEntitiesEndAlthoughTheirSoundsLeadBackToThem) {
    const auto world = CreateWorld();
    Lua::Global("world", world);
    Lua::Global("sound", Tone("1"));
    EXPECT_TRUE(RunLua(R"(
        local torch = CreatePivot(world)
        torch.crackle = torch:EmitSound(sound, 10, 1, 1, true)
        torch.crackle.source = torch
        torch:EmitSound(sound, 10, 1, 1, true).source = torch

        local bell, toll = CreatePivot(world), sound:Copy()
        bell:EmitSound(toll, 10, 1, 1, true)
        toll.source = bell

        local parrot = CreatePivot(world)
        parrot.cry = sound:Copy()
        parrot.voice = parrot.cry:Play()
        parrot.voice.source = parrot
        parrot.voice:Stop()
        parrot.voice:SetSound(parrot.cry)
    )"));
    Sound::ReleasePlayed();
    EXPECT_EQ(world->GetEntities().size(), 3);
    Lua::CollectGarbage();
    EXPECT_EQ(world->GetEntities().size(), 0);
}
