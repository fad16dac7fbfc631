#include "Classes/Scene/Pivot.h"
#include "Classes/Scripting/Binding.h"
#include "Classes/Scripting/LuaJson.h"
#include "Tests/Engine/Support/RunLua.h"

#include <nlohmann/json.hpp>

using namespace BrelkEngine;
using Testing::RunLua;

namespace {

const std::string UUID = "01234567-89ab-cdef-0123-456789abcdef";

} // namespace

TEST(LuaJson, FieldsAreSavedInTheirStoredForms) {
    const auto holder = std::make_shared<Object>();
    const auto entity = CreatePivot(nullptr);
    entity->SetUuid(UUID);
    Lua::Global("holder", holder);
    Lua::Global("other", entity);
    ASSERT_TRUE(RunLua(R"(
        holder.count, holder._private, holder.run, holder.target = 3, 1, print, other
        holder.at, holder.far = Vec3(1, 0.1, -2), dVec2(1, 2)
        holder.list = {10, print, "x"}
        holder.map = {[2] = true, [true] = {}, _no = 1, v = Vec2(1, 2), b = CreateBuffer(), [other] = other}
        holder.deep = {{{{{{7, {8}}}}}}}
    )"));
    Json saved;
    LuaFieldsToJson(saved, Lua::GetFields(*holder));
    Json expected =
        Json::parse(R"({"count": 3, "at": "<Vec3>::1,0.1,-2", "far": "<dVec2>::1,2", "list": [10, null, "x"],
                                    "map": {"2": true, "true": {}, "v": [1, 2], "b": {}}, "deep": [[[[[[7]]]]]]})");
    expected["target"] = expected["map"][UUID] = UUID;
    EXPECT_EQ(saved, expected);
}

TEST(LuaJson, LoadingResolvesTagsAndReferencesAndSkipsTheRest) {
    const auto holder = CreatePivot(nullptr);
    Json data = Json::parse(R"({"n": 2, "on": false, "turn": "<Quat>::0, 1,0,x", "text": "<dVec2>::1,2",
        "short": "<Vec3>::1,2", "bare": "<Vec2>::", "list": [1], "cut": "<byt",
        "lost": "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx"})");
    data["me"] = UUID;
    data["kids"] = data["position"] = 1; // a read-only property, and one of another type
    EXPECT_FALSE(JsonToLuaTable(Json::array(), holder, {}));
    const auto find = [&](const std::string& uuid) { return uuid == UUID ? holder : nullptr; };
    EXPECT_TRUE(JsonToLuaTable(data, holder, find, {{"/cut", "<bytes>::"}}));
    Lua::Global("holder", holder);
    EXPECT_TRUE(RunLua(R"(
        assert(holder.n == 2 and holder.on == false and holder.turn == Quat(0, 1, 0, 0))
        assert(holder.text == "<dVec2>::1,2" and holder.me == holder and holder.cut == "<byt" and #holder == 7)
    )"));
    Lua::ClearFields(*holder);
}

TEST(LuaJson, TablesComeBackInPlace) {
    const auto holder = CreatePivot(nullptr);
    Lua::Global("holder", holder);
    ASSERT_TRUE(RunLua(R"(
        sword = setmetatable({sharp = 3}, {__index = {Cut = function(self) return self.sharp end}})
        holder.bag = {"key", {at = Vec3(1, 0.1, 3), turn = Quat(0, 1, 0, 0)}, Vec2(1, 2), sword, holder, {1, 2}}
        holder.stock = {[7] = 70, [1234567] = 1, [1234568] = 2, [holder] = true, ["7up"] = 5, _use = print, run = print,
                        hand = {}})"));
    Json saved, types;
    LuaFieldsToJson(saved, Lua::GetFields(*holder), {}, &types);
    ASSERT_TRUE(RunLua(R"(
        bag, stock = holder.bag, holder.stock
        bag[1], bag[2], sword.sharp, sword.owner, bag[7] = nil, 5, 0, "me", {}
        stock[7], stock.more, stock["7up"] = nil, {}, Vec2(0, 0)
        bag[1.5], stock.hand = 1, holder)"));
    const auto find = [&](const std::string&) { return holder; };
    const char* check = R"(
        local bag, stock = holder.bag, holder.stock
        assert(#bag == 6 and bag[1] == "key" and bag[2].at == Vec3(1, 0.1, 3) and bag[2].turn == Quat(0, 1, 0, 0))
        assert(bag[3] == Vec2(1, 2) and bag[4].sharp == 3 and not bag[4].owner and bag[5] == holder and bag[6][2] == 2)
        assert(stock[7] == 70 and stock[1234567] == 1 and stock[1234568] == 2 and stock[holder] and stock["7up"] == 5)
        assert(stock.more == nil and bag[1.5] == nil and type(stock.hand) == "table"))";
    ASSERT_TRUE(JsonToLuaTable(saved, holder, find, types));
    EXPECT_TRUE(RunLua(check));
    EXPECT_TRUE(
        RunLua(R"(assert(holder.bag == bag and bag[4]:Cut() == 3 and holder.stock._use == print and stock.run))"));
    Lua::ClearFields(*holder);
    ASSERT_TRUE(JsonToLuaTable(saved, holder, find, types));
    EXPECT_TRUE(RunLua(check)) << "in a new process";
    Lua::ClearFields(*holder);
}

TEST(LuaJson, SharedTablesStaySharedAndOthersApart) {
    const auto holder = CreatePivot(nullptr);
    Lua::Global("holder", holder);
    ASSERT_TRUE(RunLua(R"(
        methods = {__index = {Fire = function(self) self.shots = self.shots - 1 end}}
        function Start()
            holder.bag = {setmetatable({shots = 1}, methods), setmetatable({shots = 2}, methods)}
            holder.active, holder.weapon, holder.deep, holder.spare = nil, holder.bag[1], nil, holder.bag[2]
            holder.empty, holder.same = {1}, {2}
            holder.left = {}
            holder.right = holder.left
        end
        Start()
        local bag = holder.bag
        holder.active, holder.weapon, holder.spare = bag[2], bag[2], {shots = 9, parts = {}}
        bag[2].owner, holder.empty = {weapon = bag[2]}, {}
        holder.same = holder.empty
        holder.left, holder.right = {holds = bag[2]}, {holds = bag[1]}
        holder.deep = {{{{{bag[2], {{7}}}}}}}
        holder.deep[1][1][1][1][2] = holder.deep[1][1][1][1][1])"));
    Json saved, types;
    LuaFieldsToJson(saved, Lua::GetFields(*holder), {}, &types);
    for (const char* program :
         {"Start()", "",
          "for _, name in ipairs{'bag', 'active', 'weapon', 'deep', 'spare', 'empty', 'same', 'left', 'right'} do "
          "holder[name] = nil end"}) {
        ASSERT_TRUE(RunLua(program));
        ASSERT_TRUE(JsonToLuaTable(Json::parse(saved.dump()), holder, {}, types));
        EXPECT_TRUE(RunLua(R"(
            local bag, weapon = holder.bag, holder.weapon
            assert(#bag == 2 and bag[1].shots == 1 and weapon.shots == 2 and holder.spare.shots == 9)
            assert(weapon == bag[2] and weapon == holder.active and weapon.owner.weapon == weapon)
            assert(holder.deep[1][1][1][1][1] == weapon and holder.deep[1][1][1][1][2] == weapon)
            assert(holder.spare ~= weapon and holder.spare ~= bag[1] and bag[1] ~= weapon)
            assert(holder.empty == holder.same and #holder.empty == 0)
            assert(holder.left.holds == bag[2] and holder.right.holds == bag[1])
            assert(getmetatable(weapon) == getmetatable(bag[1])))"))
            << program;
    }
    Lua::ClearFields(*holder);
}

TEST(LuaJson, ObjectsDoNotOverwriteATableThatScriptsGaveThemAll) {
    const std::shared_ptr<Object> objects[] = {CreatePivot(nullptr), CreatePivot(nullptr), CreatePivot(nullptr)};
    Lua::Global("hero", objects[0]);
    Lua::Global("guard", objects[1]);
    Lua::Global("smith", objects[2]);
    ASSERT_TRUE(RunLua(R"(
        sword, nothing = {damage = 5, Swing = print}, {}
        function Start()
            hero.weapon, guard.weapon, smith.stock = sword, sword, {sword}
            hero.hands, guard.hands = nothing, nothing
        end
        Start()
        hero.weapon, smith.stock = {damage = 9}, {{damage = 7}}
        for _, owner in ipairs{hero, guard} do
            owner.bag = {{name = "lamp"}}
            owner.hands = {left = owner.bag[1]}
        end)"));
    Json saved[3], types[3];
    for (int i = 0; i < 3; ++i) LuaFieldsToJson(saved[i], Lua::GetFields(*objects[i]), {}, &types[i]);
    ASSERT_TRUE(RunLua("Start()"));
    CommonTables common;
    for (int i = 0; i < 3; ++i) common.Note(saved[i], *objects[i], {}, types[i]);
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(JsonToLuaTable(saved[i], objects[i], {}, types[i], nullptr, &common));
    EXPECT_TRUE(RunLua(R"(
        assert(hero.weapon.damage == 9 and hero.weapon.Swing and smith.stock[1].damage == 7)
        assert(guard.weapon == sword and sword.damage == 5 and next(nothing) == nil)
        assert(hero.hands.left == hero.bag[1] and guard.hands.left == guard.bag[1] and hero.bag[1] ~= guard.bag[1]))"));
    for (const auto& object : objects) Lua::ClearFields(*object);
}

TEST(LuaJson, EveryValueAndKeyComesBackAsItWas) {
    const auto holder = CreatePivot(nullptr);
    Lua::Global("holder", holder);
    ASSERT_TRUE(RunLua(R"(
        function values()
            return {math.huge, -math.huge, 0.1, "7", "01234567-89ab-cdef-0123-456789abcdef", "<Vec3>::1,2,3",
                    Vec3(1234.5678, 0.123456789, 1e-7), Vec4(16777215, 1, 2, 3), dVec3(0.1, 1e300, 2), iVec2(3, -4),
                    iVec4(2147483647, 1, 2, 3), Mat4(), Mat3(), dMat4(2), Plane(0, 1, 0, 0.1),
                    Aabb(1, 2, 3, 4, 5, 6), dAabb(0, 0, 0, 1, 1, 0.1), dQuat(0, 0, 0.6, 0.8), "caf\233 \0\255", "<bytes>::7", "caf\195\169"}
        end
        holder.list, holder.byId = values(), {["1001"] = 1, ["true"] = 2, [7] = 3, [false] = 4, ["\233t\233"] = 5}
        holder["<bytes>::\233"] = "tagged"
        for i, value in ipairs(values()) do holder["field" .. i] = value end)"));
    Json saved, types;
    LuaFieldsToJson(saved, Lua::GetFields(*holder), {}, &types);
    saved = Json::parse(saved.dump());
    Lua::ClearFields(*holder);
    ASSERT_TRUE(JsonToLuaTable(saved, holder, {}, types));
    EXPECT_TRUE(RunLua(R"(
        for i, value in ipairs(values()) do
            assert(holder["field" .. i] == value, "field " .. i)
            assert(holder.list[i] == value, "entry " .. i)
        end
        local byId = holder.byId
        assert(byId["1001"] == 1 and byId["true"] == 2 and byId[7] == 3 and byId[false] == 4 and byId["\233t\233"] == 5)
        assert(holder["<bytes>::\233"] == "tagged"))"));
    Lua::ClearFields(*holder);
}
