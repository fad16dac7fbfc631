-- Crates, a ramp, a swing and a revolving door to walk into: ./run script Examples/Physics.lua
-- W and S walk, A and D turn, Space jumps, C crouches, F throws a ball. Escape ends it.

local window = CreateWindow("Physics", 0, 0, 960, 540, GetDisplays()[1])
local framebuffer = CreateFramebuffer(window)
local world = CreateWorld()
world:SetAmbientLight(0.3, 0.32, 0.38)

local sun = CreateDirectionalLight(world)
sun:SetRotation(50, 35, 0)

-- Entities and joints live as long as something refers to them.
local kept = {}
local function Keep(object)
    table.insert(kept, object)
    return object
end

local function AddBox(size, position, color, mass)
    local box = Keep(CreateBox(world, size.x, size.y, size.z))
    box.position = position
    box.color = color
    box.mass = mass
    box.collisiontype = mass > 0 and COLLISION_PROP or COLLISION_SCENE
    return box
end

local STONE, WOOD, PAINT = Vec4(0.45, 0.47, 0.5, 1), Vec4(0.8, 0.5, 0.2, 1), Vec4(0.15, 0.45, 0.85, 1)
AddBox(Vec3(40, 1, 40), Vec3(0, -0.5, 0), Vec4(0.25, 0.35, 0.22, 1), 0)

for step = 1, 4 do
    AddBox(Vec3(3, 0.4 * step, 1), Vec3(-7, 0.2 * step, step), STONE, 0)
end
AddBox(Vec3(3, 0.2, 5), Vec3(-7, 0.7, 6.8), STONE, 0):SetRotation(19, 0, 0)

local ROWS = 4
for row = 1, ROWS do
    for column = 0, ROWS - row do
        AddBox(Vec3(0.8), Vec3((column - (ROWS - row) / 2) * 0.9, row * 0.8 - 0.4, 2), WOOD, 5)
    end
end

local door = AddBox(Vec3(3, 2, 0.15), Vec3(6, 1.1, 2), PAINT, 20)
Keep(CreateHingeJoint(6, 1.1, 2, 0, 1, 0, door))

local swing = AddBox(Vec3(3, 0.4, 0.4), Vec3(4.5, 4, 7), PAINT, 30)
Keep(CreateHingeJoint(3, 4, 7, 0, 0, 1, swing))

local START = Vec3(0, 0, -6)
local player = CreatePivot(world)
player.position = START
player:SetPhysicsMode(PHYSICS_PLAYER)
player.collisiontype = COLLISION_PLAYER
player.mass = 70

local camera = CreateCamera(world)
camera:SetClearColor(0.45, 0.6, 0.8)

local MAX_BALLS, THROW_SPEED = 20, 16
local balls, thrown = {}, 0
local function Throw(from, direction)
    thrown = thrown % MAX_BALLS + 1
    local ball = balls[thrown] or CreateSphere(world, 0.25)
    balls[thrown] = ball
    ball.color = Vec4(0.9, 0.15, 0.1, 1)
    ball.mass = 8
    ball.position = from + direction
    ball.velocity = direction * THROW_SPEED
end

local function Axis(positive, negative)
    return (window:KeyDown(positive) and 1 or 0) - (window:KeyDown(negative) and 1 or 0)
end

local WALK_SPEED, JUMP_SPEED, TURN_SPEED, ACCELERATION = 4, 5, 2, 40
local heading = 0
while not window:Closed() and not window:KeyDown(KEY_ESCAPE) do
    while PeekEvent() do WaitEvent() end
    heading = heading + Axis(KEY_D, KEY_A) * TURN_SPEED
    local jump = window:KeyHit(KEY_SPACE) and not player:GetAirborne()
    local crouch = window:KeyDown(KEY_C)
    player:SetInput(heading, Axis(KEY_W, KEY_S) * WALK_SPEED, 0, jump and JUMP_SPEED or 0, crouch, ACCELERATION, ACCELERATION)
    if player.position.y < -20 then
        player.position = START
        player.velocity = Vec3(0)
    end

    world:Update()

    camera.position = player.position + Vec3(0, crouch and 1.05 or 1.65, 0)
    camera:SetRotation(0, heading, 0)
    if window:KeyHit(KEY_F) then
        Throw(camera.position, Vec3(Sin(heading), 0.1, Cos(heading)))
    end
    world:Render(framebuffer, true, 0)
end
