-- Loads, simulates, renders and releases a scene again and again, and reports after each round. Started by `run`.

local examples = debug.getinfo(1, "S").source:match("^@(.*/)") .. "../../Examples/"
local folder, seconds = os.getenv("SOAK_FOLDER") .. "/", tonumber(os.getenv("SOAK_SECONDS"))
local FRAMES, ROUNDS_PER_WINDOW, FAST = 12, 5, 100000

local function WriteSound(path)
    local RATE = 8000
    local file = assert(WriteFile(path))
    local function Header(name, size)
        file:WriteString(name, false)
        file:WriteInt(size)
    end
    Header("RIFF", 36 + RATE)
    Header("WAVEfmt ", 16)
    -- PCM and mono, samples and bytes per second, one byte of eight bits per sample.
    for _, fields in ipairs({0x00010001, RATE, RATE, 0x00080001}) do file:WriteInt(fields) end
    Header("data", RATE)
    file:WriteString(string.rep("@~", RATE / 2), false)
    file:Close()
end

local function WriteLevel(path)
    local world, scene, entities = CreateWorld(), Scene(), {}
    local function Add(entity, x, y, z)
        entity:SetPosition(x, y, z)
        table.insert(entities, entity)
        return entity
    end

    local bricks = CreateMaterial()
    bricks:SetTexture(LoadTexture(examples .. "Textures/Bricks.png"), TEXTURE_DIFFUSE)
    bricks:SetTexture(LoadTexture(examples .. "Textures/BricksNormal.png"), TEXTURE_NORMAL)
    Add(CreateBox(world, 20, 1, 20), 0, -0.5, 0).collisiontype = COLLISION_SCENE
    for i = 0, 39 do
        local body = Add(i % 2 == 0 and CreateBox(world) or CreateSphere(world, 0.5), i % 5 - 2, 0.6 + i / 4, 3)
        body:SetMaterial(bricks)
        body:SetNavigationMode(false)
        body.mass = 1
    end
    Add(LoadModel(world, examples .. "Models/Signpost.gltf"), -4, 0, 0)
    Add(CreateDirectionalLight(world), 0, 0, 0):SetRotation(50, 35, 0)
    scene.entities = entities
    assert(scene:Save(path))
end

local function PlayRound(world, framebuffer)
    local scene = assert(LoadScene(world, folder .. "Level.json"))
    local camera = CreateCamera(world)
    camera:SetPosition(0, 3, -8)

    local signpost = assert(LoadModel(world, examples .. "Models/Signpost.gltf"))
    signpost:Animate(0)
    signpost:EmitSound(assert(LoadSound(folder .. "Tone.wav")), 20)

    local terrain = CreateTerrain(world, 64, 64)
    terrain:SetPosition(0, -2, 0)

    local door = CreateBox(world, 2, 2, 0.2)
    door:SetPosition(5, 1.2, 0)
    door.mass = 10
    local hinge = CreateHingeJoint(5, 1.2, 0, 0, 1, 0, door)

    local navmesh = CreateNavMesh(world, 16, 8, 16, 2, 2, 0.25, 0.4, 1.8, 0.5)
    navmesh:Build()
    local agent = CreateNavAgent(navmesh)
    agent:Navigate(6, 0, -6)

    local interface = CreateInterface(world, assert(LoadFont("Fonts/arial.ttf")), iVec2(320, 180))
    for frame = 1, FRAMES do
        terrain:SetHeight(frame, frame, 0.1)
        door:AddTorque(0, 10, 0)
        world:Update(FAST)
        world:Render(framebuffer, true, 0)
    end
end

WriteSound(folder .. "Tone.wav")
WriteLevel(folder .. "Level.json")

-- Every other round uses a world that stays, where whatever is left behind piles up.
local lastingWorld = CreateWorld()
local deadline, round = os.time() + seconds, 0
local function PlayInNewWindow()
    local window = assert(CreateWindow("Soak", 0, 0, 320, 180, GetDisplays()[1]))
    local framebuffer = assert(CreateFramebuffer(window))
    for _ = 1, ROUNDS_PER_WINDOW do
        round = round + 1
        PlayRound(round % 2 == 0 and lastingWorld or CreateWorld(), framebuffer)
        collectgarbage()
        collectgarbage()
        while PeekEvent() do WaitEvent() end
    end
end

while os.time() < deadline do
    PlayInNewWindow()
    collectgarbage()
    local status = assert(io.open("/proc/self/status"))
    local text = status:read("*a")
    status:close()
    local memory = text:match("RssAnon:%s*(%d+)") + text:match("RssShmem:%s*(%d+)")
    local descriptors, threads = #LoadDir("/proc/self/fd"), text:match("Threads:%s*(%d+)")
    print(("Round %d: %.1f MiB, %d descriptors, %d threads"):format(round, memory / 1024, descriptors, threads))
    io.stdout:flush()
end
