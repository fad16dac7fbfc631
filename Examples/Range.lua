-- Hit as many targets as you can in half a minute: ./run script Examples/Range.lua
-- The mouse looks and its left button shoots. Escape opens the menu.

local folder = debug.getinfo(1, "S").source:match("^@(.*/)") or ""

local window = CreateWindow("Range", 0, 0, 960, 540, GetDisplays()[1])
local framebuffer = CreateFramebuffer(window)
local world = CreateWorld()
world:SetAmbientLight(0.35, 0.37, 0.42)
local size = window:ClientSize()
local middle = iVec2(size.x / 2, size.y / 2)

-- The interface stands in the world too, from X = 0 to the window's width. Here the player's camera does not see it.
local HERE, SIGHT = Vec3(-1000, 0, 0), 100

local sun, camera = CreateDirectionalLight(world), CreateCamera(world)
sun:SetRotation(50, 30, 0)
camera.position = HERE + Vec3(0, 1.7, 0)
camera:SetRange(0.1, SIGHT)
camera:SetFOV(50)
camera:SetClearColor(0.45, 0.6, 0.8)

local function AddBox(box, position, color)
    box.position, box.color = HERE + position, color
    return box
end
local floor = AddBox(CreateBox(world, 30, 1, 40), Vec3(0, -0.5, 12), Vec4(0.25, 0.35, 0.22, 1))
local wall = AddBox(CreateBox(world, 30, 6, 1), Vec3(0, 3, 24), Vec4(0.6, 0.55, 0.5, 1))

local targets = {}
for row = 1, 4 do
    local target = AddBox(CreateBox(world, 1.2, 1.6, 0.1), Vec3(0, 0.8, 4 + 4 * row), Vec4(1, 0.2 * row, 0.1, 1))
    target:AddComponent(folder .. "Range/Target.lua")
    target.speed = 0.02 + 0.015 * row
    targets[row] = target
end

-- Cameras draw in the order in which they were made: this one adds the interface to the picture.
local overlay = CreateCamera(world, PROJECTION_ORTHOGRAPHIC)
overlay:SetPosition(middle.x, middle.y, 0)
overlay:SetClearMode(CLEAR_DEPTH)
local interface = CreateInterface(world, LoadFont("Fonts/arial.ttf"), size)
local root = interface:GetWidgetAtPoint(0, 0)
root:SetColor(0, 0, 0, 0)

local score = CreateLabel("", 16, 12, 200, 24, root)
local timeLeft = CreateProgressBar(size.x - 216, 16, 200, 16, root)
local sight = CreatePanel(middle.x - 2, middle.y - 2, 4, 4, root)
sight:SetColor(1, 1, 1, 1)

local menu = CreatePanel(middle.x - 120, middle.y - 80, 240, 160, root)
local best = CreateLabel("", 20, 16, 200, 24, menu, LABEL_CENTER)
local play = CreateButton("Play", 20, 56, 200, 32, menu)
local quit = CreateButton("Quit", 20, 104, 200, 32, menu)

-- What a game saves goes into the user's data folder: the current folder may be anywhere.
local saveFolder = GetPath(PATH_PROGRAMDATA) .. "/Range"
local function LoadBest()
    local file = io.open(saveFolder .. "/best.txt")
    local hits = file and file:read("*n") or 0
    if file then file:close() end
    return hits
end
local function SaveBest(hits)
    CreateDir(saveFolder, true)
    local file = io.open(saveFolder .. "/best.txt", "w")
    if not file then return Print("Error: The score cannot be saved.") end
    file:write(hits)
    file:close()
end

local ROUND_TIME, DEGREES_PER_PIXEL = 30000, 0.1
local hits, bestHits, roundEnd = 0, LoadBest(), nil
local pitch, yaw, looking = 0, 0, false

local function ShowMenu()
    roundEnd = nil
    if hits > bestHits then
        bestHits = hits
        SaveBest(hits)
    end
    best.text = "Best score: " .. bestHits
    menu:SetHidden(false)
    window:ShowMouse()
end

local function StartRound()
    hits, roundEnd = 0, world:GetTime() + ROUND_TIME
    menu:SetHidden(true)
    window:HideMouse()
    looking = false
    window:MouseHit(MOUSE_LEFT) -- forgets the click on the button
end

-- The pointer goes back to the middle each time, so that it never meets the edge.
local function Look()
    local mouse, hasLooked = window:GetMousePosition(), looking
    looking = ActiveWindow() == window
    if looking then window:SetMousePosition(middle) end
    if not (looking and hasLooked) then return end -- at first and after Alt+Tab, the pointer comes from elsewhere
    yaw = yaw + (mouse.x - middle.x) * DEGREES_PER_PIXEL
    pitch = Clamp(pitch + (mouse.y - middle.y) * DEGREES_PER_PIXEL, -80, 80)
    camera:SetRotation(pitch, yaw, 0)
end

local function Shoot()
    local from, to = camera.position, TransformPoint(0, 0, SIGHT, camera, nil)
    for _, target in ipairs(targets) do -- the nearest comes first
        if not target.upAgain and target.bounds:IntersectsLine(from, to) then
            target:Hit()
            hits = hits + 1
            return
        end
    end
end

ShowMenu()
local done = false
while not window:Closed() and not done do
    while PeekEvent() do
        local event = WaitEvent()
        interface:ProcessEvent(event)
        if event.id == EVENT_WIDGETACTION and event.source == play then StartRound() end
        if event.id == EVENT_WIDGETACTION and event.source == quit then done = true end
    end
    if roundEnd then
        Look()
        if window:MouseHit(MOUSE_LEFT) then Shoot() end
        score.text = "Hits: " .. hits
        timeLeft:SetProgress((roundEnd - world:GetTime()) / ROUND_TIME)
        if world:GetTime() >= roundEnd or window:KeyHit(KEY_ESCAPE) then ShowMenu() end
    end
    world:Update()
    world:Render(framebuffer)
end
