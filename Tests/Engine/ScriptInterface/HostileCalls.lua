-- Calls each of FORMS with sound arguments, then with one bad argument at a time. Errors are fine; HostileCallTests.cpp
-- watches for crashes and hangs. A newly bound class needs an entry in `samples`.

local SKIPPED = {DebugBreak = true, Sleep = true, WaitEvent = true, RunFile = true}

-- Drawing is slow without a GPU, so only these classes get a frame after each call, unless all are asked for.
local DRAWN = {CameraClass = true, LightClass = true}
local DRAW_ALL = os.getenv("BRELK_DRAW_CALLS")
local UNPACED = 5000 -- updates per second

local NUMBERS = {0, -1, 1e-30, 40, 1e7, 1e10, -1e30, 1e30, math.huge, 0 / 0}
local TEXTS = {"", "Missing/File.json", "\255\0\192", ("x"):rep(5000)}
local SOUND_NUMBER = 3

-- Where SOUND_NUMBER would be refused before the other arguments matter.
local SOUND_ARGUMENTS = {
    Command = {"true"},
    FetchUrl = {"http://127.0.0.1:1/"},
    DownloadFile = {"http://127.0.0.1:1/"},
    CreateNavMesh = {nil, 8, 4, 8, 2, 2, 0.25, 0.4, 1.8, 0.5},
    CreateTerrain = {nil, 64, 64},
    ["PixmapClass.Convert"] = {nil, TEXTURE_BC3},
}

local imagePlugin = LoadPlugin(AppDir() .. "/Plugins/FITextureLoader.so")
local window = CreateWindow("Calls", 0, 0, 64, 64, GetDisplays()[1])
local framebuffer = CreateFramebuffer(window)

-- What the samples of the current form share, each part made on first use.
local makers = {}
local stage
local function ClearStage()
    stage = setmetatable({kept = {}}, {__index = function(self, name)
        self[name] = makers[name]()
        return self[name]
    end})
end

local function Keep(object)
    table.insert(stage.kept, object)
    return object
end

function makers.world()
    local world = CreateWorld()
    Keep(CreateCamera(world)):SetPosition(0, 1, -4)
    local floor = Keep(CreateBox(world, 8, 1, 8))
    floor:SetPosition(0, -0.5, 0)
    floor.collisiontype = COLLISION_SCENE
    floor:SetNavigationMode(true)
    return world
end

function makers.navmesh()
    local mesh = CreateNavMesh(stage.world, 8, 4, 8, 1, 1, 0.5, 0.4, 1.8, 0.5)
    mesh:Build()
    return mesh
end

function makers.window() return CreateWindow("Sample", 100, 0, 64, 64, GetDisplays()[1]) end
function makers.interface() return CreateInterface(stage.window) end

local function Body()
    local box = CreateBox(stage.world)
    box.mass = 1
    box:SetPosition(0, 0.45, 0)
    return box
end

local function Player()
    local player = CreatePivot(stage.world)
    player:SetPhysicsMode(PHYSICS_PLAYER)
    player.collisiontype = COLLISION_PLAYER
    player.mass = 70
    return player
end

local function Obstacle()
    Keep(stage.navmesh)
    local box = CreateBox(stage.world)
    box:SetNavigationMode(true)
    return box
end

local function Animated()
    local model = CreateBox(stage.world)
    model.skeleton = MakeSkeleton()
    model:Animate()
    return model
end

local function Control(create, text)
    return function()
        local root = RootOf(stage.interface)
        local widget = text and create(text, 0, 0, 50, 50, root) or create(0, 0, 50, 50, root)
        for item = 1, SOUND_NUMBER do pcall(widget.AddItem, widget, "Item " .. item) end
        return widget
    end
end

local function Filled(stream)
    stream:WriteString("Some text to read")
    stream:Seek(0)
    return stream
end

local function Sound() return LoadSound(EXAMPLES .. "Game/Chime.wav", LOAD_UNMANAGED) end
local function Texture() return CreateTextureBuffer(8, 8):GetColorAttachment() end

-- The first sample of a class meets every bad argument; the others, and those of derived classes, meet fewer.
local samples = {
    Object = {CreateBuffer},
    Asset = {CreateMaterial},
    EntityClass = {Body, Player, Obstacle},
    Pivot = {function() return CreatePivot(stage.world) end, Pivot},
    ModelClass = {Animated, ModelClass.new},
    CameraClass = {function() return CreateCamera(stage.world) end, CameraClass},
    LightClass = {function() return CreateDirectionalLight(stage.world) end},
    Sprite = {function() return MakeSprite(stage.world) end},
    TerrainClass = {function() return CreateTerrain(stage.world, 64, 64) end, TerrainClass},
    World = {function() return stage.world end},
    Scene = {function() return LoadScene(stage.world, EXAMPLES .. "Game/Level.json") end, Scene},
    ModelBase = {function() return BaseOf(LoadModel(nil, EXAMPLES .. "Models/Signpost.gltf")) end},
    LodClass = {function() return Keep(Body()).lods[1] end},
    MeshClass = {function() return Keep(Body()).lods[1].meshes[1] end},
    VertexClass = {function() return CreateBox(nil).lods[1].meshes[1].debug.vertices[1] end},
    SkeletonClass = {function() return Keep(Animated()).skeleton end},
    BoneClass = {function() return Keep(Animated()).skeleton.root end, function() return MakeSkeleton().root end},
    Sequence = {function() return Keep(Animated()).skeleton.root.animations[1] end},
    KeyFrame = {function() return MakeSkeleton().root.animations[1].keyframes[1] end},
    Collider = {function() return CreateSphereCollider(1) end},
    Joint = {function() return CreateHingeJoint(0, 1, 0, 0, 1, 0, Keep(Body())) end, Joint},
    NavMeshClass = {function() return stage.navmesh end, NavMeshClass},
    NavAgentClass = {function()
        local agent = CreateNavAgent(stage.navmesh)
        Keep(CreatePivot(stage.world)):Attach(agent)
        return agent
    end},
    Sound = {Sound},
    Speaker = {function() return CreateSpeaker(Sound()) end, CreateSpeaker},
    Material = {function()
        local material = CreateMaterial()
        Keep(Body()):SetMaterial(material)
        return material
    end},
    ShaderFamilyClass = {function() return LoadShaderFamily("Shaders/Unlit.json") end},
    TextureClass = {function() return LoadTexture(EXAMPLES .. "Textures/Bricks.png", LOAD_UNMANAGED) end, Texture},
    FramebufferClass = {function() return framebuffer end},
    TextureBufferClass = {function() return CreateTextureBuffer(8, 8) end},
    PixmapClass = {function() return CreatePixmap(8, 8) end, function() return CreatePixmap(8, 8, TEXTURE_BC1) end},
    Font = {function() return LoadFont("Fonts/arial.ttf") end},
    BufferClass = {function() return CreateBuffer(16) end, CreateBuffer},
    BufferStreamClass = {function() return Filled(CreateBufferStream()) end},
    StreamClass = {
        function() return Filled(CreateBufferStream()) end,
        function() return Filled(WriteFile("Stream.bin")) end,
        function() return ReadFile("Language.json") end,
    },
    PackageClass = {function()
        local stream = WriteFile("Package.zip")
        stream:WriteString("PK\5\6" .. ("\0"):rep(18), false)
        stream:Close()
        return LoadPackage("Package.zip", LOAD_UNMANAGED)
    end},
    PluginClass = {function() return imagePlugin end},
    ProcessClass = {function() return CreateProcess("/bin/true") end},
    Language = {function() return LoadLanguage("Language.json") end},
    Event = {Event},
    PickInfoClass = {PickInfo},
    AnimationStatsClass = {function() return stage.world.animationstats end},
    PhysicsStatsClass = {function() return stage.world.physicsstats end},
    RenderStatsClass = {function() return stage.world.renderstats end},
    Connection = {}, -- scripts never hold one
    HWND = {HWND},
    Display = {function() return GetDisplays()[1] end},
    WindowClass = {function() return stage.window end},
    InterfaceClass = {function() return Keep(Control(CreateListBox)()) and stage.interface end},
    WidgetClass = {Control(CreateListBox)},
    ButtonClass = {Control(CreateButton, "Text")},
    LabelClass = {Control(CreateLabel, "Text")},
    MenuClass = {function() return CreateMenu("Text", RootOf(stage.interface)) end},
    ListBoxClass = {Control(CreateListBox)},
    ComboBoxClass = {Control(CreateComboBox)},
    PanelClass = {Control(CreatePanel)},
    ProgressBarClass = {Control(CreateProgressBar)},
    SliderClass = {Control(CreateSlider)},
    Tabberlass = {Control(CreateTabber)},
    TextAreaClass = {Control(CreateTextArea)},
    TextFieldClass = {Control(CreateTextField)},
    TreeViewClass = {Control(CreateTreeView)},
    WidgetBlock = {WidgetBlock},
    WidgetItemClass = {function() return Control(CreateListBox)().items[1] end},
    PostEffect = {function() return LoadPostEffect("Shaders/PostEffects/Refraction.json") end},

    boolean = {function() return true end, function() return false end},
    string = {function() return "Sample.png" end},
    table = {function() return {} end},
    ["function"] = {function() return error end},
    ["any value"] = {Body, function() return {} end},
}

-- Values made of numbers, by type.
local function Box(class) return function(n) return class(-n, -n, -n, n, n, n) end end
local numeric = {
    number = function(n) return n end,
    Quat = function(n) return Quat(n, n, n, n) end,
    dQuat = function(n) return dQuat(n, n, n, n) end,
    Plane = function(n) return Plane(n, n, n, n) end,
    Mat3 = function(n) return Mat3(Vec3(n, 0, 0), Vec3(0, n, 0), Vec3(0, 0, n)) end,
    Mat4 = function(n) return Mat4(Vec3(n), Quat(), Vec3(n)) end,
    dMat4 = dMat4,
    Aabb = Box(Aabb),
    dAabb = Box(dAabb),
}
for name in pairs(BASES) do
    if name:match("^[di]?Vec%d$") then numeric[name] = _G[name] end
end

local function SamplesOf(type)
    local element = type:match("^table of (.*)")
    if element then
        local make = SamplesOf(element)[1]
        return {function() return {make(), make(), make(), make()} end, samples.table[1]}
    end
    if numeric[type] then return {function() return numeric[type](SOUND_NUMBER) end} end

    local found = {unpack(samples[type] or {})}
    for class in pairs(BASES) do
        local base = BASES[class]
        while base and base ~= type do base = BASES[base] end
        if base and type ~= "Object" then
            for _, make in ipairs(samples[class] or {}) do table.insert(found, make) end
        end
    end
    return assert(found[1] and found, "HostileCalls.lua has no sample of " .. type)
end

local missing = {}
for class in pairs(BASES) do
    if not samples[class] and not numeric[class] then table.insert(missing, class) end
end
assert(#missing == 0, "HostileCalls.lua has no sample of " .. table.concat(missing, ", "))

local function NumericMaker(type)
    if type ~= "table of Vec3" then return numeric[type] end
    return function(n) return {Vec3(0), Vec3(n, 0, 0), Vec3(0, n, 0), Vec3(0, 0, n)} end
end

local function Callable(form)
    local name = form.name
    if form.role == "getter" then return function(object) return object[name] end end
    if form.role == "setter" then return function(object, value) object[name] = value end end
    return form.role == "method" and _G[form.owner][name] or _G[name]
end

--- Lets the other threads and the renderer meet whatever a call has left behind.
local function Settle(form)
    local world = rawget(stage, "world")
    if world then
        for _ = 1, 2 do pcall(world.Update, world, UNPACED) end
        pcall(world.Render, world, (DRAW_ALL or DRAWN[form.owner]) and framebuffer or nil, false)
    end
    if rawget(stage, "window") then PeekEvent() end
end

local WRONG_VALUES = {"text", 1, true, {}, {{}}, print, Vec2(), CreateBuffer(), io.stdout, coroutine.create(Settle)}

local function Exercise(form)
    local callable, parameters = Callable(form), form.parameters
    local count = #parameters
    local arguments = {}

    local function Prepare(position, make)
        Announce("the samples for " .. form.title)
        local preset = SOUND_ARGUMENTS[form.title] or {}
        for i, parameter in ipairs(parameters) do
            arguments[i] = preset[i]
            if i == position or not (parameter.optional or preset[i]) then
                arguments[i] = (i == position and make or SamplesOf(parameter.type)[1])()
                assert(arguments[i] ~= nil, "cannot make a sample of " .. parameter.type)
            end
        end
    end

    local function Call(changes)
        local values, texts = {}, {}
        for i = 1, count do
            values[i] = arguments[i]
            if changes[i] then values[i] = changes[i].value end
            texts[i] = tostring(values[i]):sub(1, 24):gsub("%c", " ")
        end
        Announce(form.title .. "(" .. table.concat(texts, ", ") .. ")")
        local succeeded, result = pcall(callable, unpack(values, 1, count))
        if not succeeded and tostring(result):find("no matching") then
            assert(next(changes), result)
            return
        end
        if succeeded and type(result) == "userdata" then pcall(function() return result.debug end) end
        Settle(form)
    end

    local function CallWithAllNumbers()
        for _, number in ipairs(NUMBERS) do
            local changes = {}
            for i, parameter in ipairs(parameters) do
                local make = NumericMaker(parameter.type)
                if make and not parameter.optional then changes[i] = {value = make(number)} end
            end
            if next(changes) then Call(changes) end
        end
    end

    ClearStage()
    collectgarbage()
    Prepare()
    Call({})
    for i, parameter in ipairs(parameters) do
        local make = NumericMaker(parameter.type)
        if make then
            for _, number in ipairs(NUMBERS) do Call({[i] = {value = make(number)}}) end
        elseif parameter.type == "string" then
            for _, text in ipairs(TEXTS) do Call({[i] = {value = text}}) end
        end
        for _, value in ipairs(WRONG_VALUES) do Call({[i] = {value = value}}) end
        Call({[i] = {}})
        Call({[i] = {value = arguments[1]}})
        if make then Prepare() end
    end
    CallWithAllNumbers()

    for i, parameter in ipairs(parameters) do
        local others = SamplesOf(parameter.type)
        for index = 2, #others do
            Prepare(i, others[index])
            Call({})
            if i == 1 then CallWithAllNumbers() end
        end
    end
end

for _, form in ipairs(FORMS) do
    if not SKIPPED[form.title] then Exercise(form) end
end
