#include "Classes/Core/Report.h"
#include "Classes/Math/Vector.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Binding.h"
#include "Classes/Scripting/ScriptFields.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Support/PrintCapture.h"

#include <gmock/gmock.h>
#include <nlohmann/json.hpp>
#include <thread>

using namespace BrelkEngine;
using Testing::RunLua;

namespace {

struct Animal : Object {
    virtual String Speak() const { return "..."; }
    void Move(const Vec3& step, bool twice) { position += twice ? step * 2 : step; }

    Vec3 position;
    WString name;
    std::vector<std::string> methods;
};
struct Dog : Animal {
    String Speak() const override { return "woof"; }
};
struct UnboundPuppy : Dog {};
struct UnboundValue {};

class Binding : public testing::Test {
protected:
    Binding() {
        using namespace Lua;
        Initialize();
        Class<Dog, Animal>("DogClass") // before its base, on purpose
            .Method("Fetch", [](Dog&) { return std::pair("stick", 2); })
            .Debug([](Dog&, const Table& table) { table.Set("legs", 4); });
        Class<Animal>("AnimalClass")
            .Method("Speak", &Animal::Speak)
            .Method("Move", &Animal::Move, false)
            .Method("Move", [](Animal& animal, float x, float y) { animal.Move({x, y, 0}, false); })
            .Method("Shared", [](std::shared_ptr<Animal> animal) { return animal->name; })
            .ReadOnlyField("position", &Animal::position)
            .Field("name", &Animal::name)
            .Debug([](Animal& animal, const Table& table) { table.Set("name", animal.name); })
            .OnFieldSet([](Animal& animal, const std::string& name, bool isFunction) {
                if (isFunction) animal.methods.push_back(name);
            });
        Global("pet", std::shared_ptr<Object>(pet));
    }

    std::shared_ptr<Animal> pet = std::make_shared<UnboundPuppy>();
};

} // namespace

TEST_F(Binding, AnObjectArrivesOnceAsItsMostDerivedBoundClass) {
    Lua::Function("Same", [](const std::shared_ptr<Animal>& animal) { return animal; });
    Lua::Function("IsPuppy", [](UnboundPuppy&) { return true; });
    EXPECT_TRUE(RunLua(R"(
        assert(rawequal(Same(pet), pet) and Same(nil) == nil and IsPuppy(pet))
        assert(pet:Speak() == "woof" and select(2, pet:Fetch()) == 2)
        pet.name = "Bärchen 😀"
        assert(pet.debug.name == "Bärchen 😀" and pet:debug().legs == 4)
        function AnimalClass:Greet() return self:Speak() .. "!" end
        assert(pet:Greet() == "woof!")
    )"));
    EXPECT_EQ(pet->name, u"Bärchen 😀");
}

TEST_F(Binding, FormsAreChosenByTheirArgumentsAndDefaultsFillTheRest) {
    EXPECT_TRUE(RunLua(R"(
        pet:Move(Vec3(1, 0, 0))
        pet:Move(Vec3(1, 0, 0), nil)
        pet:Move(Vec3(0, 0, 1), true)
        coroutine.wrap(function() pet:Move(0, 5) end)()
        pet.name = 7
    )"));
    EXPECT_EQ(pet->position, Vec3(2, 5, 2));
    EXPECT_EQ(pet->name, "7");
}

TEST_F(Binding, MisuseRaisesLuaErrors) {
    Lua::Function("Throw", [] { throw std::runtime_error("100% broken"); });
    Lua::Function("Unbound", [] { return UnboundValue(); });
    const std::pair<const char*, const char*> cases[] = {
        {"pet.Speak()", "call methods with a colon"},
        {"pet.Shared(nil)", "no matching function call"},
        {"pet.Speak(Vec3())", "AnimalClass.Speak(Vec3)"},
        {"pet.Speak(io.stdout)", "AnimalClass.Speak(userdata)"},
        {"pet.Speak(newproxy())", "AnimalClass.Speak(userdata)"},
        {"pet.Speak(CreateBuffer())", "AnimalClass.Speak(BufferClass)"},
        {"pet:Move(Vec2())", "expected (AnimalClass, Vec3[, boolean]) or (AnimalClass, number, number)"},
        {"pet:Move(1, 2, 3)", "no matching function call"},
        {"pet.position = Vec3()", "AnimalClass.position is read-only"},
        {"pet.name = {}", "no matching function call"},
        {"pet[1] = 1", "attempt to index DogClass with a number"},
        {"Vec3().q = 1", "Vec3 has no field q"},
        {"getmetatable(pet).__gc(pet)", "attempt to call"},
        {"Throw()", "line:1: 100% broken"},
        {"Unbound()", "UnboundValue is not available"},
    };
    for (const auto& [code, message] : cases)
        EXPECT_TRUE(RunLua("fails(function() " + String(code) + " end, [==[" + message + "]==])")) << code;
}

TEST_F(Binding, TablesCrossAsListsAndJson) {
    Lua::Function("Reverse",
                  [](std::vector<std::vector<int>> rows) { return decltype(rows)(rows.rbegin(), rows.rend()); });
    Lua::Function("Count", [](const std::vector<std::shared_ptr<Animal>>& animals) { return animals.size(); });
    Lua::Function("Wrap", [](const Json& value) { return Json{{"inner", value}}; });
    EXPECT_TRUE(RunLua(R"(
        assert(Reverse({{1, 2}, {3}})[2][2] == 2 and Count({pet, pet}) == 2)
        fails(function() Count({pet, Vec3()}) end, "table of AnimalClass")
        assert(Wrap({list = {"a", true}}).inner.list[2] == true)
        local cycle = {}
        cycle.next = cycle
        Wrap(cycle)
    )"));
}

TEST_F(Binding, ScriptFieldsOutliveTheUserdataButNotTheObject) {
    ASSERT_TRUE(RunLua(R"(
        pet.toy = CreateBuffer(3)
        function pet:Feed(amount) self.fed = amount end
        function pet:Speak() error("sulking") end
        watch = setmetatable({pet.toy}, {__mode = "v"})
        pet = nil
        collectgarbage()
    )"));
    EXPECT_EQ(pet.use_count(), 1);
    EXPECT_THAT(pet->methods, testing::ElementsAre("Feed", "Speak"));

    Lua::PushNumber(5);
    EXPECT_TRUE(Lua::CallMethod(*pet, "Feed", 1));
    EXPECT_FALSE(Lua::CallMethod(*pet, "toy"));
    EXPECT_THAT([&] { Lua::CallMethod(*pet, "Speak"); },
                testing::ThrowsMessage<ReportedError>(testing::HasSubstr("sulking")));
    EXPECT_EQ(Lua::To<int>(Lua::GetFields(*pet)["fed"]), 5);
    EXPECT_EQ(Lua::GetStackSize(), 0);

    Lua::CollectGarbage();
    std::thread([last = std::move(pet)]() mutable { last.reset(); }).join();
    EXPECT_TRUE(RunLua("collectgarbage() assert(watch[1])")) << "released on a thread that must not touch Lua";
    const Lua::Table releasesWhatOtherThreadsDropped;
    EXPECT_TRUE(RunLua("collectgarbage() assert(watch[1] == nil)"));
}

TEST_F(Binding, ACollectionReleasesWhatOnlyItsOwnScriptFieldsKeep) {
    const auto world = CreateWorld();
    Lua::Global("world", world);
    const auto remaining = [&] {
        std::vector<WString> names;
        for (const auto& entity : world->GetEntities()) names.push_back(entity->name);
        return names;
    };
    ASSERT_TRUE(RunLua(R"(
        local function Make(name, parent)
            local entity = CreatePivot(world)
            entity.name = name
            entity:SetParent(parent)
            entity.routine = coroutine.wrap(function() while true do coroutine.yield(entity.name) end end)
            entity.owner = parent
            return entity
        end
        Make("dropped", Make("its parent")).friend = Make("its friend")
        root = Make("root")
        Make("child", root)
        orphan = Make("orphan", Make("dead parent"))
        orphan.owner = nil
        collectgarbage()
    )"));
    EXPECT_THAT(remaining(), testing::ElementsAre("root", "child", "orphan"));
    EXPECT_TRUE(RunLua("assert(root.routine() == 'root' and root.kids[1].routine() == 'child')"
                       "assert(orphan.routine() == 'orphan' and orphan:GetParent() == nil)"
                       "root, orphan = nil, nil"));
    Lua::CollectGarbage();
    EXPECT_THAT(remaining(), testing::IsEmpty());
}

TEST_F(Binding, AnObjectUsedAfterItsFinalizerRaisesAnError) {
    EXPECT_TRUE(RunLua(R"(
        local function plant()
            local proxy, buffer = newproxy(true), CreateBuffer(1)
            getmetatable(proxy).__gc = function() zombie = buffer end
        end
        plant()
        collectgarbage()
        fails(function() zombie:GetSize() end, "released")
    )"));
}

TEST_F(Binding, FinalizersUseScriptFieldsWhileTheStateCloses) {
    const Testing::PrintCapture printed;
    ASSERT_TRUE(RunLua(R"(
        pet.meals, proxy = 1, newproxy(true)
        getmetatable(proxy).__gc = function()
            pet.meals = pet.meals + 1
            Print("Meals: " .. pet.meals)
        end
    )"));
    Lua::Initialize();
    EXPECT_TRUE(printed.Contains("Meals: 2"));
}

TEST_F(Binding, ReferencesIntoAClosedStateAreInert) {
    ASSERT_TRUE(RunLua("function pet:Update() end ListenEvent(900, nil, function() error('stale') end)"));
    auto stale = std::make_unique<Lua::Table>();
    Lua::Initialize();
    EXPECT_EQ(pet.use_count(), 1);
    EXPECT_FALSE(*stale);
    EXPECT_FALSE(Lua::CallMethod(*pet, "Update"));

    const std::vector<Lua::Table> fresh(5);
    stale.reset();
    for (const Lua::Table& table : fresh) EXPECT_TRUE(Lua::To<Lua::Table>(table));
    EXPECT_TRUE(RunLua("assert(pet == nil) EmitEvent(900) assert(PeekEvent())"));
}
