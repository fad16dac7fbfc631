-- Textured, normal-mapped and transparent primitives: ./run script Examples/Scene.lua
-- Escape or the close button ends it.

local window = CreateWindow("Scene", 0, 0, 960, 540, GetDisplays()[1])
local framebuffer = CreateFramebuffer(window)
local world = CreateWorld()
world:SetAmbientLight(0.14, 0.16, 0.2)

local camera = CreateCamera(world)
camera:SetFOV(45)
camera:SetClearColor(0.42, 0.52, 0.66)
camera:SetPosition(0, 2.2, -5)
camera:SetRotation(17, 0, 0)

local sun = CreateDirectionalLight(world)
sun:SetRotation(42, 50, 0)

local function Paint(red, green, blue, alpha, roughness)
    local material = CreateMaterial()
    material:SetColor(red, green, blue, alpha)
    material:SetRoughness(roughness)
    material:SetTransparent(alpha < 1)
    return material
end

local folder = debug.getinfo(1, "S").source:match("^@(.*/)") or ""
local textures = folder .. "Textures/"
local bricks = Paint(1, 1, 1, 1, 0.7)
bricks:SetTexture(LoadTexture(textures .. "Bricks.png"), 1) -- scripts count the slots from 1
bricks:SetTexture(LoadTexture(textures .. "BricksNormal.png"), 2)

-- An entity lives as long as something refers to it.
local floor = CreateBox(world, 12, 0.2, 8)
floor:SetPosition(0, -0.1, 0)
floor:SetMaterial(Paint(0.35, 0.35, 0.35, 1, 1))

local turning = {}
local function Place(model, material, x, z)
    model:SetMaterial(material)
    model:SetPosition(x, 0.9, z)
    table.insert(turning, model)
end
Place(CreateBox(world, 1.1, 1.1, 1.1), bricks, -2.2, 0)
Place(CreateSphere(world, 0.7, 32), bricks, 2.2, 0)
Place(CreateCone(world, 0.6, 1.3, 32), Paint(0.9, 0.55, 0.05, 1, 0.35), 0.4, 1)
Place(CreateBox(world, 0.9, 0.9, 0.9), Paint(0.1, 0.5, 0.9, 0.45, 0.1), -0.2, -0.8)

local UPDATES_PER_SECOND = 60
while not window:Closed() and not window:KeyDown(KEY_ESCAPE) do
    while PeekEvent() do WaitEvent() end
    for _, model in ipairs(turning) do
        model:Turn(12 / UPDATES_PER_SECOND, 30 / UPDATES_PER_SECOND, 0)
    end
    world:Update()
    world:Render(framebuffer, true, 0)
end
