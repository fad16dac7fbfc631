-- Gather the gems before the guard catches you: ./run script Examples/Game.lua
-- W, A, S and D or the arrows run. Escape ends it.

local folder = (debug.getinfo(1, "S").source:match("^@(.*/)") or "") .. "Game/"

local window = CreateWindow("Gems", 0, 0, 960, 540, GetDisplays()[1])
local framebuffer = CreateFramebuffer(window)
local world = CreateWorld()
world:SetAmbientLight(0.3, 0.32, 0.38)

local camera = CreateCamera(world)
camera:SetFOV(40)
camera:SetPosition(0, 22, -12)
camera:SetRotation(63, 0, 0)

-- The scene owns its entities. The level says what each one is by its name.
local scene = assert(LoadScene(world, folder .. "Level.json"), "The level cannot be loaded.")
local gems, player, guard = {}, nil, nil
for _, entity in ipairs(scene.entities) do
    if entity.name == "Gem" then
        table.insert(gems, entity)
    elseif entity.name == "Player" then
        player = entity
    elseif entity.name == "Guard" then
        guard = entity
    end
    entity:SetNavigationMode(entity.collisiontype == COLLISION_SCENE)
end
local playerStart, guardStart = player.position, guard.position

-- The size of the box, its tiles, the cell size, the agents' radius and height, and the step that they can climb.
local navmesh = CreateNavMesh(world, 24, 4, 24, 3, 3, 0.25, 0.5, 1.8, 0.4)
navmesh:Build()
local agent = CreateNavAgent(navmesh)
agent:SetPosition(guardStart)
guard.position = Vec3(0) -- becomes its offset from the agent
guard:Attach(agent)

-- Without a sound device the game is silent.
local sounds = {gem = LoadSound(folder .. "Chime.wav"), caught = LoadSound(folder .. "Caught.wav")}
local function Play(name)
    if sounds[name] then sounds[name]:Play() end
end

local RUN_SPEED, ACCELERATION, REACH = 5, 40, 1
local PAUSE_BETWEEN_ROUNDS, GUARD_REACTION_TIME = 2000, 250 -- milliseconds
local NIGHT, WON, LOST = Vec4(0.05, 0.07, 0.12, 1), Vec4(0.15, 0.6, 0.25, 1), Vec4(0.6, 0.1, 0.08, 1)
local gemsLeft, nextRound, nextChase

local function StartRound()
    gemsLeft, nextRound, nextChase = #gems, nil, nil
    for _, gem in ipairs(gems) do
        gem.taken = false
        gem:SetHidden(false)
    end
    player.position = playerStart
    player.velocity = Vec3(0)
    agent:SetPosition(guardStart)
    camera:SetClearColor(NIGHT)
end

local function EndRound(message, color)
    Print(message)
    camera:SetClearColor(color)
    agent:Navigate(agent.position)
    nextRound = world:GetTime() + PAUSE_BETWEEN_ROUNDS
end

local function Touches(entity)
    return player.position:xz():DistanceToPoint(entity.position:xz()) < REACH
end

local function Held(key, arrow)
    return (window:KeyDown(key) or window:KeyDown(arrow)) and 1 or 0
end

local function Run(direction)
    local speed = direction:Length() > 0 and RUN_SPEED or 0
    player:SetInput(ATan(direction.x, direction.y), speed, 0, 0, false, ACCELERATION, ACCELERATION)
end

local function PlayRound()
    local direction = Vec2(Held(KEY_D, KEY_RIGHT) - Held(KEY_A, KEY_LEFT), Held(KEY_W, KEY_UP) - Held(KEY_S, KEY_DOWN))
    Run(direction)

    -- The guard stands still until the player first moves.
    if nextChase and world:GetTime() >= nextChase or not nextChase and direction:Length() > 0 then
        agent:Navigate(player.position)
        nextChase = world:GetTime() + GUARD_REACTION_TIME
    end

    for _, gem in ipairs(gems) do
        if not gem.taken and Touches(gem) then
            gem.taken = true
            gem:SetHidden(true)
            gemsLeft = gemsLeft - 1
            Play("gem")
            Print("Gems left: " .. gemsLeft)
        end
    end

    if gemsLeft == 0 then
        EndRound("You have them all!", WON)
    elseif Touches(guard) then
        Play("caught")
        EndRound("Caught!", LOST)
    end
end

StartRound()
while not window:Closed() and not window:KeyDown(KEY_ESCAPE) do
    while PeekEvent() do WaitEvent() end
    if not nextRound then
        PlayRound()
    elseif world:GetTime() < nextRound then
        Run(Vec2(0))
    else
        StartRound()
    end
    for _, gem in ipairs(gems) do
        gem:Turn(0, 2, 0, true)
    end
    world:Update()
    world:Render(framebuffer)
end
