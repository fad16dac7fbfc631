#include "Classes/Models/Primitives.h"
#include "Classes/Physics/Joint.h"
#include "Classes/Physics/PhysicsThreadManager.h"
#include "Classes/Rendering/RenderNode.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/World.h"
#include "Tests/Engine/Physics/Laboratory.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Engine/Support/Skeletons.h"
#include "Tests/Support/PrintCapture.h"
#include "Tests/Support/WaitUntil.h"

namespace BrelkEngine::Testing {
namespace {

struct PhysicsEntities : testing::Test {
    PhysicsEntities() { box->SetMass(1); }

    void Update(int times) {
        for (int i = 0; i < times; ++i) world->Update();
    }

    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Model> box = CreateBox(world);
};

TEST_F(PhysicsEntities, DoNotCollideWithWhatTheyCarry) {
    const auto floor = CreateBox(world, 40, 1, 40), car = CreateBox(world, 2, 1, 4), truck = CreateBox(world, 2, 1, 4);
    floor->SetPosition(0, -0.5f, 0);
    car->SetPosition(0, 0.5f, 0);
    truck->SetPosition(8, 0.5f, 0);
    const auto addCabin = [&](const std::shared_ptr<Entity>& body) {
        const auto mount = CreatePivot(world);
        const auto cabin = CreateBox(world);
        mount->SetParent(body, false);
        cabin->SetPosition(0, 0.9f, 0);
        cabin->SetParent(mount, false);
        return cabin;
    };
    const auto early = addCabin(car);
    car->SetMass(1000);
    truck->SetMass(1000);
    const auto late = addCabin(truck);

    const auto player = CreatePivot(world);
    const auto load = CreateBox(world, 0.5f);
    load->SetPosition(0, 1, 0.4f);
    load->SetParent(player, false);
    player->SetPosition(-8, 0, 0);
    player->SetCollisionType(COLLISION_PLAYER);
    player->SetPhysicsMode(PHYSICS_PLAYER);
    player->SetMass(70);

    const auto building = CreateBox(world, 4, 1, 4); // which has no mass, so it is solid to its crate
    building->SetPosition(0, 0.5f, 10);
    box->SetPosition(0, 3, 10);
    box->SetParent(building);

    Update(120);
    EXPECT_THAT(car->GetPosition(), IsWithin(0.02f, Vec3(0, 0.5f, 0)));
    EXPECT_THAT(truck->GetPosition(), IsWithin(0.02f, Vec3(8, 0.5f, 0)));
    EXPECT_THAT(early->GetPosition(true), IsWithin(0.02f, Vec3(0, 1.4f, 0)));
    EXPECT_THAT(player->GetPosition(), IsWithin(0.02f, Vec3(-8, 0, 0)));
    EXPECT_NEAR(box->GetPosition(true).y, 1.5f, 0.02f);

    late->SetParent(nullptr);
    late->SetPosition(8, 0.5f, 1);
    Update(60);
    EXPECT_GT((truck->GetPosition() - Vec3(8, 0.5f, 0)).Length(), 0.2f) << "no longer its own";
}

TEST_F(PhysicsEntities, CarryWhatFollowsTheirBonesUntilItIsFree) {
    const auto floor = CreateBox(world, 40, 1, 40);
    floor->SetPosition(0, -0.5f, 0);
    box->SetPosition(15, 1, 0);
    for (const float mass : {0.0f, 5.0f}) {
        const auto player = CreatePivot(world);
        auto doll = CreateModel(world);
        doll->SetSkeleton(CreateArm());
        doll->SetParent(player, false);
        const auto pack = CreateBox(world, 0.4f), strap = CreateBox(world, 0.2f);
        strap->SetParent(pack, false);
        pack->SetPosition(0, 1, -0.8f);
        pack->SetMass(mass);
        ASSERT_TRUE(pack->Attach(doll, "Hand"));
        player->SetCollisionType(COLLISION_PLAYER);
        player->SetPhysicsMode(PHYSICS_PLAYER);
        player->SetMass(70);
        Update(60);
        EXPECT_THAT(player->GetPosition(), IsWithin(0.001f, Vec3())) << mass;
        EXPECT_THAT(pack->GetPosition(true), IsWithin(0.001f, Vec3(0, 1, 0.2f))) << mass;

        player->SetPosition(8, 0, 0);
        doll->SetParent(nullptr);
        doll.reset();
        Update(60);
        EXPECT_NEAR(pack->GetPosition(true).y, mass > 0 ? 0.2f : 1, 0.01f) << mass;
    }

    const auto doll = CreateModel(world);
    const auto mount = CreateBox(world);
    doll->SetSkeleton(CreateArm());
    doll->SetMass(1);
    mount->Attach(doll, "Hand");
    doll->SetParent(mount); // and so hangs on its own bone
    box->SetPosition(mount->GetPosition(true));
    Update(3);
}

TEST_F(PhysicsEntities, PushAsHardWithAMassWhenOnlyTheGameMovesThem) {
    for (const float mass : {0.0f, 5.0f}) {
        const auto door = CreateBox(world, 0.2f, 2, 2), ball = CreateSphere(world);
        door->SetMass(mass);
        door->SetPhysicsMode(PHYSICS_KINEMATICBODY);
        door->SetPosition(-1, 50, 0);
        ball->SetPosition(0, 50, 0);
        ball->SetGravityMode(false);
        ball->SetMass(1000);
        for (int i = 0; i < 30; ++i) {
            door->SetPosition(-1 + i / 20.0f, 50, 0);
            Update(1);
        }
        EXPECT_NEAR(ball->GetVelocity().x, 3, 0.1f) << mass;
        Update(30);
        EXPECT_EQ(door->GetPosition(), Vec3(-1 + 29 / 20.0f, 50, 0)) << mass;
    }
}

TEST_F(PhysicsEntities, RunOneStepBehindAndKeepTheirScale) {
    box->SetScale(2, 3, 4);
    world->RecordStats(true);
    Update(1);
    EXPECT_EQ(box->GetPosition(), Vec3());
    Update(1);
    EXPECT_NEAR(box->GetVelocity().y, -G / 60, 1e-3f);
    EXPECT_EQ(box->GetScale(), Vec3(2, 3, 4));
    EXPECT_THAT(box->GetScale(true), IsWithin(1e-5f, Vec3(2, 3, 4)));
    EXPECT_EQ(world->physicsstats.activebodies, 1);
    EXPECT_EQ(world->physicsstats.iterations, 1);
    world->Update(60, 3);
    Update(1);
    EXPECT_EQ(world->physicsstats.threads, 3);

    const auto copy = box->Copy();
    Update(3);
    EXPECT_LT(copy->GetVelocity().y, 0);
}

TEST_F(PhysicsEntities, TakePointsWhereTheGameSeesThemHoweverFastTheyMove) {
    world->SetGravity(0, 0, 0);
    const auto trailer = CreateBox(world);
    trailer->SetMass(1);
    trailer->SetPosition(0, 0, -1.5f);
    for (const auto& wagon : {box, trailer}) {
        wagon->SetDamping(0, 0);
        wagon->SetVelocity(0, 0, 50);
    }
    Update(5);

    for (int i = 0; i < 10; ++i) {
        box->AddPointForce(Vec3(0, 60, 0), box->GetPosition());
        trailer->AddPointForce(Vec3(0, 60, 0), trailer->GetPosition());
        Update(1);
    }
    EXPECT_THAT(box->GetOmega(), IsWithin(0.01f, Vec3()));

    const Vec3 ofBox(0, 0, -0.75f), ofTrailer(0, 0, 0.75f);
    const auto hitch = CreateHingeJoint(box->GetMatrix() * ofBox, Vec3(0, 1, 0), box, trailer);
    trailer->SetOmega(0, 3, 0);
    Update(20);
    EXPECT_GT(Abs(DeltaAngle(box->GetRotation().y, trailer->GetRotation().y)), 20);
    EXPECT_THAT(trailer->GetMatrix() * ofTrailer, IsWithin(0.02f, box->GetMatrix() * ofBox));

    const auto ball = CreateSphere(world);
    ball->SetPosition(5, 0, 0);
    ball->SetMass(1);
    ball->SetVelocity(0, 0, 50);
    Update(5);
    const Vec3 place = ball->GetPosition();
    const auto hand = CreateBallJoint(place, nullptr, ball);
    Update(30);
    EXPECT_THAT(ball->GetPosition(), IsWithin(0.02f, place)) << "caught";

    const auto top = CreateBox(world);
    const Vec3 center(0.5f, 0, 0);
    top->SetCollider(CreateBoxCollider(1, 1, 1, center.x, center.y, center.z));
    top->SetPosition(0, 10, 0);
    top->SetMass(1);
    top->SetDamping(0, 0);
    top->SetOmega(0, 6, 0);
    Update(5);
    for (int i = 0; i < 10; ++i) {
        for (const Vec3& arm : {Vec3(1, 0, 0), Vec3(-1, 0, 0)})
            top->AddPointForce(top->GetQuaternion(true) * arm * -20, top->GetMatrix() * (center + arm));
        Update(1);
    }
    EXPECT_THAT(top->GetOmega(), IsWithin(0.01f, Vec3(0, 6, 0))) << "thrusts through its middle";
}

TEST_F(PhysicsEntities, KeepTheirSizeUnderWhateverParent) {
    world->SetGravity(0, 0, 0);
    const auto add = [&](const Vec3& position, const std::shared_ptr<Entity>& parent) {
        const auto crate = CreateBox(world);
        crate->SetPosition(position);
        crate->SetRotation(0, 30, 0);
        crate->SetParent(parent);
        crate->SetMass(1);
        crate->SetDamping(0, 0);
        crate->SetOmega(3, 5, 7);
        return crate;
    };
    const auto cart = add({0, 9, 0}, nullptr);
    cart->SetScale(2, 0.5f, 4);
    const auto stretched = CreateBox(world); // by its parent, in whose space it is turned
    stretched->SetPosition(3, 0, 0);
    stretched->SetRotation(0, 30, 0);
    stretched->SetParent(cart, false);
    stretched->SetMass(1);
    stretched->SetOmega(3, 5, 7);
    const Vec3 stretchedSize = stretched->GetScale(true);
    const auto nudged = add({0, 20, 0}, cart), carried = add({0, 30, 0}, cart);
    std::vector<std::shared_ptr<Entity>> chain{box};
    for (int i = 1; i < 8; ++i) chain.push_back(add(Vec3(0, 0, 9 * i), chain.back()));

    for (int i = 0; i < 200; ++i) {
        world->Update(1000);
        nudged->Translate(0, 0, 0.01f);
        carried->SetParent(i % 2 ? cart : nullptr);
    }
    EXPECT_EQ(cart->GetScale(), Vec3(2, 0.5f, 4));
    EXPECT_THAT(stretched->GetScale(true), IsWithin(1e-4f, stretchedSize));
    for (const auto& crate : {nudged, carried}) EXPECT_THAT(crate->GetScale(true), IsWithin(1e-4f, Vec3(1)));
    for (const auto& link : chain) EXPECT_EQ(link->GetScale(), Vec3(1));
}

TEST_F(PhysicsEntities, StayWhereTheGamePutsThem) {
    Update(3);
    box->SetPosition(7, 7, 7);
    Update(1);
    EXPECT_EQ(box->GetPosition(), Vec3(7, 7, 7));

    box->SetOmega(0, 0, 1, false);
    EXPECT_THAT(box->GetOmega(), IsWithin(0.01f, box->GetQuaternion(true) * Vec3(0, 0, 1)));
    EXPECT_THAT(box->GetOmega(false), IsWithin(0.01f, Vec3(0, 0, 1)));
}

TEST_F(PhysicsEntities, FallAsFastWhileTheGameTurnsThem) {
    using Turn = std::function<void(Entity&, int step)>;
    const std::pair<const char*, Turn> turns[] = {
        {"SetRotation", [](Entity& entity, int step) { entity.SetRotation(0, step * 3, 0); }},
        {"SetRotation, global", [](Entity& entity, int step) { entity.SetRotation(step, step * 3, 0, true); }},
        {"Turn", [](Entity& entity, int) { entity.Turn(1, 2, 3); }},
        {"AlignToVector", [](Entity& entity, int step) { entity.AlignToVector(1, -step / 30.0f, 0.3f); }},
        {"Point", [](Entity& entity, int step) { entity.Point(90, step, 40); }},
        {"SetMatrix",
         [](Entity& entity, int step) {
             entity.SetMatrix(Mat4(entity.GetPosition(true), Quat(Vec3(0, step * 3, 0))), true);
         }},
    };
    const auto parent = CreatePivot(world), inner = CreatePivot(world);
    parent->SetPosition(1.1f, 2.3f, -3.7f);
    parent->SetRotation(10, 33, 71);
    parent->SetScale(1.3f);
    inner->SetParent(parent, false);
    inner->SetRotation(5, 20, 30);
    for (const auto& above : {std::shared_ptr<Entity>(), std::shared_ptr<Entity>(inner)}) {
        for (const auto& [name, turn] : turns) {
            const auto arrow = CreateBox(world);
            arrow->SetPosition(7, 7, 7);
            arrow->SetParent(above);
            arrow->SetDamping(0, 0);
            arrow->SetMass(1);
            for (int step = 1; step <= 61; ++step) {
                turn(*arrow, step);
                Update(1);
            }
            EXPECT_NEAR(arrow->GetPosition(true).y, 7 - G / 2, 0.1f) << name << (above ? " below a parent" : "");
        }
    }
}

/// A game's own kind of model.
struct Barrel : Model {
    using Model::SetPosition;
    void SetPosition(const Vec3& value, bool global) override {
        ++moves;
        Model::SetPosition(value, global);
    }
    bool Collide(const std::shared_ptr<Entity>& other, const Vec3&, const Vec3&, float,
                 const std::shared_ptr<Material>&) override {
        touched = other;
        return true;
    }

    int moves = 0;
    std::shared_ptr<Entity> touched;
};

TEST_F(PhysicsEntities, CallWhatAGamesOwnKindOverrides) {
    const auto barrel = std::make_shared<Barrel>();
    barrel->JoinWorld(world);
    barrel->AddMesh(CreateBox(nullptr)->lods[0]->meshes[0]);
    barrel->UpdateBounds();
    barrel->BuildCollider(true);
    barrel->SetCollisionReporting(true);
    barrel->SetPosition(0, 1.2f, 0); // by way of an overload that only forwards
    EXPECT_EQ(barrel->moves, 1);
    EXPECT_EQ(barrel->position, Vec3(0, 1.2f, 0));

    Update(30); // the box falls away, and nothing else is near
    EXPECT_EQ(barrel->touched, nullptr);
    barrel->SetPosition(box->GetPosition(), true);
    Update(3);
    EXPECT_EQ(barrel->touched, box);
}

TEST_F(PhysicsEntities, MoveOnWhenACollisionHandlerFails) {
    struct Mine : Model {
        bool Collide(const std::shared_ptr<Entity>&, const Vec3&, const Vec3&, float,
                     const std::shared_ptr<Material>&) override {
            throw std::runtime_error("It blows up.");
        }
    };
    const auto mine = std::make_shared<Mine>();
    mine->JoinWorld(world);
    mine->SetCollider(CreateBoxCollider(1, 1, 1));
    mine->SetCollisionReporting(true);
    mine->SetPosition(0, -1.1f, 0);
    const auto falling = CreateBox(world);
    falling->SetPosition(9, 0, 0);
    falling->SetMass(1);

    int failures = 0;
    for (int step = 0; step < 60 && failures < 2; ++step) {
        const float before = falling->GetPosition().y;
        try {
            world->Update();
        } catch (const std::runtime_error&) {
            ++failures;
            EXPECT_LT(falling->GetPosition().y, before);
        }
    }
    EXPECT_GT(failures, 0);
}

TEST_F(PhysicsEntities, StayWhereTheirCollisionHandlerPutsThem) {
    struct Traveller : Model {
        bool Collide(const std::shared_ptr<Entity>&, const Vec3&, const Vec3&, float,
                     const std::shared_ptr<Material>&) override {
            SetPosition(50, 0, 0);
            return true;
        }
    };
    const auto traveller = std::make_shared<Traveller>();
    const auto gate = CreateBox(world);
    gate->SetPosition(9, -1.1f, 0);
    traveller->JoinWorld(world);
    traveller->SetCollider(CreateBoxCollider(1, 1, 1));
    traveller->SetCollisionReporting(true);
    traveller->SetPosition(9, 0, 0);
    traveller->SetMass(1);
    Update(60);
    EXPECT_NEAR(traveller->GetPosition().x, 50, 0.01f);
}

TEST_F(PhysicsEntities, AreFreedAndStandStillInAWorldThatIsOnlyRendered) {
    auto gone = CreateBox(world);
    const std::weak_ptr shape = gone->GetCollider()->GetShape();
    const std::weak_ptr culled = gone->GetRenderNode()->GetCullingNode();
    gone.reset();
    world->Render(nullptr);
    EXPECT_TRUE(WaitUntil([&] { return shape.expired() && culled.expired(); }));
    Update(1);
    EXPECT_EQ(box->GetPosition(), Vec3());
}

TEST_F(PhysicsEntities, KeepTheirValuesWhenGivenImpossibleOnes) {
    PrintCapture printed;
    const float inf = INFINITY;
    for (const float mass : {1e-45f, 1e38f, inf, NAN}) box->SetMass(mass);
    EXPECT_EQ(box->GetMass(), 1);
    EXPECT_TRUE(printed.Contains("cannot be simulated"));
    box->SetScale(inf, 1, 1);
    box->SetPosition(0, NAN, 0);
    box->SetRotation(0, 0, inf);
    box->SetRotation(Quat(0, NAN, 0, 1));
    box->SetMatrix(Mat4(Vec3(), Quat(), Vec3(1, NAN, 1)));
    EXPECT_EQ(box->GetMatrix(true), Mat4());
    for (const char* what : {"scale", "position", "rotation", "matrix"})
        EXPECT_TRUE(printed.Contains(std::string("Error: A ") + what + " must be finite.")) << what;
    world->SetGravity(0, NAN, 0);
    Update(3);
    EXPECT_LT(box->GetPosition().y, 0);
}

TEST_F(PhysicsEntities, FallOnWhenAJointOrASurfaceIsGivenImpossibleValues) {
    const auto floor = CreateBox(world, 9, 1, 9);
    floor->SetPosition(0, -2, 0);
    for (const float odd : {NAN, INFINITY, -INFINITY}) {
        PrintCapture printed;
        const Vec3 place(0, odd, 0);
        EXPECT_FALSE(CreateBallJoint(place, floor, box) || CreateHingeJoint({}, place, floor, box) ||
                     CreateSliderJoint(place, {0, 1, 0}, floor, box) || CreatePlaneJoint({}, place, floor, box));
        EXPECT_EQ(printed.Count("must be finite"), 4);

        box->SetPosition(0, 0, 0);
        for (const auto& surface : {box, floor}) surface->SetFriction(odd, odd);
        box->SetElasticity(odd);
        if (odd != INFINITY) box->SetDamping(odd, odd);
        const auto slider = CreateSliderJoint(0, 0, 0, 0, 1, 0, nullptr, box);
        if (odd != INFINITY) slider->SetSpring(1, odd, 1);
        slider->SetLimits(odd, odd);
        slider->SetPose(NAN);
        const auto pull = CreateKinematicJoint(place, box);
        pull->SetMaxForce(1);
        pull->SetTarget(place, Quat());
        Update(60);
        EXPECT_NEAR(box->GetPosition().y, -1, 0.02f) << odd;
    }
}

TEST_F(PhysicsEntities, AreHeldByInfiniteDampingAndSprings) {
    const auto frame = CreateBox(world), held = CreateBox(world), slow = CreateBox(world);
    for (const auto& [entity, x] : {std::pair(frame, 5), {held, 7}, {slow, 10}}) {
        entity->SetPosition(x, 0, 0);
        entity->SetMass(1);
    }
    const auto toWorld = CreateSliderJoint(0, 0, 0, 0, 1, 0, nullptr, box);
    const auto toFrame = CreateHingeJoint(6, 0, 0, 0, 0, 1, frame, held);
    for (const auto& joint : {toWorld, toFrame}) joint->SetSpring(1, INFINITY, 1);
    slow->SetDamping(INFINITY, 0.1f);
    Update(60);
    EXPECT_NEAR(box->GetPosition().y, 0, 0.01f);
    EXPECT_NEAR(toFrame->GetPose(), 0, 0.1f);
    EXPECT_LT(held->GetPosition().y, -4);
    EXPECT_NEAR(slow->GetPosition().y, 0, 0.2f);
}

TEST_F(PhysicsEntities, JointsTakeEverySettingAndReportTheirPose) {
    EXPECT_FALSE(CreateSliderJoint(0, 0, 0, 1, 0, 0, box, CreateBox(world)));
    box->SetMass(0.1f);
    box->SetPosition(0, 5, 0);
    const auto joint = CreateSliderJoint(0, 0, 0, 1, 0, 0, nullptr, box);
    joint->SetLimits(-1, 0.2f);
    joint->SetMaxForce(1);
    joint->SetPose(9);
    Update(40);
    EXPECT_NEAR(joint->GetPose(), 0.2f, 0.01f);
    EXPECT_THAT(box->GetPosition(), IsWithin(0.01f, Vec3(0.2f, 5, 0)));

    joint->Break();
    Update(10);
    EXPECT_LT(box->GetPosition().y, 4.95f);
}

TEST_F(PhysicsEntities, JointsSurviveTheirBodies) {
    const auto frame = CreateBox(world);
    frame->SetCollider(CreateBoxCollider(0.1f, 1, 0.1f));
    box->SetPosition(1, 0, 0);
    const auto hinge = CreateHingeJoint(0, 0, 0, 0, 1, 0, frame, box);
    hinge->SetMaxTorque(1000);
    hinge->SetMotorSpeed(360);
    hinge->SetPose(45);
    Update(60);
    for (const auto& entity : {box, frame}) {
        entity->SetPhysicsMode(PHYSICS_DISABLED);
        Update(1);
        if (entity == frame) frame->SetPosition(0, 5, 0);
        entity->SetPhysicsMode(PHYSICS_RIGIDBODY);
    }
    Update(90);
    EXPECT_NEAR(hinge->GetPose(), 45, 0.5f);
    EXPECT_NEAR(box->GetPosition().y, 5, 0.05f);
    EXPECT_NEAR(box->GetPosition().xz().Length(), 1, 0.01f);
}

TEST(PhysicsThreads, BodiesJointsAndWorldsCanGoInMidStep) {
    const auto shared = CreateCompoundCollider({MakeHull(Aabb(Vec3(-0.5f), Vec3(0.5f)))});
    const auto field = CreateHeightfieldCollider(nullptr, {16, 1, 16});
    for (int round = 0; round < 4; ++round) {
        std::shared_ptr<World> worlds[] = {CreateWorld(), CreateWorld()};
        std::vector<std::shared_ptr<Entity>> entities;
        std::vector<std::shared_ptr<Joint>> joints;
        for (int i = 0; i < 40; ++i) {
            const auto entity = entities.emplace_back(CreateModel(worlds[i % 2]));
            entity->SetCollider(i < 2 ? field : shared);
            entity->SetPosition(0, i * 0.3f, 0);
            entity->SetScale(1 + i / 2 % 3);
            entity->SetMass(i < 2 ? 0 : 1);
            if (i >= 4 && i % 3 == 0) joints.push_back(CreateBallJoint(0, i * 0.3f, 1, entities[i - 2], entity));
        }
        for (int step = 0; step < 10; ++step) {
            for (const auto& world : worlds) world->Update(1000);
            entities[10 + step]->SetPhysicsMode(step % 2 ? PHYSICS_PLAYER : PHYSICS_DISABLED);
            entities.pop_back();
            if (step % 2) joints.erase(joints.begin());
        }
        EXPECT_NE(entities[2]->GetVelocity(), Vec3());
        if (round & 1) entities.clear();
        worlds[0].reset();
        if (round & 2) joints.clear();
        worlds[1]->Update(1000);
    }
}

TEST(PhysicsThreads, AnswerAStepThatFailsToo) {
    struct Jammed : PhysicsNode {
        using PhysicsNode::PhysicsNode;
        bool MovesItself() const override { return true; }
        void Update(float) override { throw std::runtime_error("It jams."); }
    };
    const PrintCapture output;
    const auto thread = std::make_shared<PhysicsThreadManager>();
    const auto node = std::make_shared<Jammed>(thread->GetWorld());
    thread->Post(&PhysicsNode::Build, node);
    EXPECT_FALSE(thread->Exchange({}));
    std::vector<std::shared_ptr<Object>> answers; // the next Exchange() would wait for one without a deadline
    ASSERT_TRUE(WaitUntil([&] {
        thread->GetResults(answers);
        return !answers.empty();
    }));
    EXPECT_FALSE(answers[0]);
    EXPECT_EQ(output.Count("Error: It jams."), 1);
    thread->Finish();
}

TEST(PhysicsPlayers, ReportThatTheyAreCrouchedUntilTheyHaveRoomToStand) {
    const auto world = CreateWorld();
    const auto player = CreatePivot(world);
    player->SetPhysicsMode(PHYSICS_PLAYER);
    player->SetCollisionType(COLLISION_PLAYER);
    player->SetGravityMode(false);
    player->SetMass(70);
    const auto crouchedAfterAsking = [&](bool crouch) {
        player->SetInput(0, 0, 0, 0, crouch, 60, 60);
        for (int i = 0; i < 3; ++i) world->Update(1000);
        return player->GetRenderFlag();
    };
    EXPECT_TRUE(crouchedAfterAsking(true));

    auto ceiling = CreatePivot(world);
    ceiling->SetCollisionType(COLLISION_SCENE);
    ceiling->SetCollider(CreateBoxCollider(4, 1, 4, 0, 1.9f, 0));
    EXPECT_TRUE(crouchedAfterAsking(true));
    EXPECT_TRUE(crouchedAfterAsking(false));
    ceiling.reset();
    EXPECT_FALSE(crouchedAfterAsking(false));
}

TEST(PhysicsPlayers, StayCrouchedWhereTheyAreLoadedWithoutHeadroom) {
    const auto world = CreateWorld();
    const auto floor = CreateBox(world, 20, 1, 20), vent = CreateBox(world, 20, 1, 20);
    floor->SetPosition(0, -0.5f, 0);
    vent->SetPosition(0, 1.8f, 0);
    const auto player = CreatePivot(world);
    player->SetPhysicsMode(PHYSICS_PLAYER);
    player->SetCollisionType(COLLISION_PLAYER);
    player->SetMass(70);
    const auto walk = [&] {
        const float start = player->GetPosition().z;
        player->SetInput(0, 3, 0, 0, false, 60, 60);
        for (int i = 0; i < 60; ++i) world->Update(1000);
        EXPECT_TRUE(player->GetRenderFlag());
        return player->GetPosition().z - start;
    };
    EXPECT_GT(walk(), 0.1f);
    player->SetPosition(4, 9, 0);
    world->Update(1000);
    player->SetPosition(4, 0, 0);
    EXPECT_GT(walk(), 0.1f);
}

TEST(PhysicsScripts, GetTheirCollisionsAndSteerAPlayer) {
    EXPECT_TRUE(RunLua(R"(
        local world = CreateWorld()
        local floor, ball, player = CreatePivot(world), CreatePivot(world), CreatePivot(world)
        floor:SetCollider(CreateBoxCollider(Vec3(20, 1, 20), Vec3(0, -0.5, 0)))
        floor.collisiontype = COLLISION_SCENE
        ball:SetCollider(CreateSphereCollider(0.5))
        ball:SetCollisionType(COLLISION_PROP, false)
        ball:SetPosition(3, 1, 2)
        ball:SetMass(1)
        local hit
        function ball:Collision(other, point, normal, speed) hit = hit or {other, point, normal, speed} end
        player:SetPhysicsMode(PHYSICS_PLAYER)
        player.collisiontype = COLLISION_PLAYER
        player.mass = 70
        player:SetInput(0, 0, -2, 0, false, 60, 60)
        for i = 1, 31 do world:Update() end

        assert(hit[1] == floor)
        near(hit[2], Vec3(3, 0, 2), 0.06)
        near(hit[3], Vec3(0, 1, 0), 0.01)
        near(hit[4], math.sqrt(9.81), 0.2)
        near(player.position, Vec3(-1, 0, 0), 0.1)
        assert(not player:GetAirborne())

        local hinge = CreateHingeJoint(0, 0, 0, 0, 1, 0, ball)
        assert(hinge.child == ball and hinge.parent == nil and CreateKinematicJoint(Vec3(0), floor) == nil)
        hinge:SetLimits(-5, 5)
        assert(hinge:GetLimits().y == 5 and Joint().child == nil)
        assert(CreateConeCollider(1, 2, Vec3(1)) and not CreateConvexHullCollider({Vec3(0), Vec3(1)}))
    )"));
}

} // namespace
} // namespace BrelkEngine::Testing
