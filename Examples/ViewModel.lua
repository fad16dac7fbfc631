-- Shows a model and plays its first animation: MODEL=path/to/file.glb ./run script Examples/ViewModel.lua
-- The arrow keys turn the view and Space plays the next animation. Escape or the close button ends it.

local folder = debug.getinfo(1, "S").source:match("^@(.*/)") or ""
local path = os.getenv("MODEL") or folder .. "Models/Signpost.gltf"

local world = CreateWorld()
local model = LoadModel(world, path) or error("Cannot show " .. path)
local bounds = model:GetBounds(BOUNDS_RECURSIVE)
local radius = math.max(bounds.radius, 0.01)

local window = CreateWindow(path, 0, 0, 960, 540, GetDisplays()[1])
local framebuffer = CreateFramebuffer(window)
world:SetAmbientLight(0.3, 0.32, 0.36)

local camera = CreateCamera(world)
camera:SetFOV(45)
camera:SetRange(radius / 10, radius * 10)
camera:SetClearColor(0.42, 0.52, 0.66)

local sun = CreateDirectionalLight(world)
sun:SetRotation(40, 150, 0)

local animations = model.skeleton and model.skeleton.root.animations or {}
local playing = 0
local function PlayNext()
    if #animations == 0 then return end
    playing = playing % #animations + 1
    model:Animate(playing - 1, 1) -- animations count from 0
end
PlayNext()

local DEGREES_PER_FRAME = 2
local function Axis(positive, negative)
    return ((window:KeyDown(positive) and 1 or 0) - (window:KeyDown(negative) and 1 or 0)) * DEGREES_PER_FRAME
end

local pitch, yaw = 15, 165 -- the front of a glTF model faces +Z
while not window:Closed() and not window:KeyDown(KEY_ESCAPE) do
    while PeekEvent() do WaitEvent() end
    if window:KeyHit(KEY_SPACE) then PlayNext() end
    pitch, yaw = pitch + Axis(KEY_UP, KEY_DOWN), yaw + Axis(KEY_LEFT, KEY_RIGHT)
    camera:SetRotation(pitch, yaw, 0)
    camera:SetPosition(bounds.center)
    camera:Move(0, 0, -3 * radius)
    world:Update()
    world:Render(framebuffer, true, 0)
end
