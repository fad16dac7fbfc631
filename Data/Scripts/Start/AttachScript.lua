-- The functions that the engine calls by name. An entity runs those of all its components, in the order of their arrival.
local HOOKS = {Start = true, Update = true, Collision = true, Load = true}

-- With `skipOnce` the first call leaves out what came earlier.
local function Chain(earlier, later, skipOnce)
    return function(...)
        if not skipOnce then earlier(...) end
        skipOnce = false
        later(...)
    end
end

-- The engine calls this after running a component's file, which has filled the global table `entity`. With `starting`
-- it calls `Start` next, for this component alone.
function __AttachScript__(target, starting)
    if starting and target.Start then entity.Start = entity.Start or function() end end
    for key, value in pairs(entity) do
        local earlier = HOOKS[key] and target[key]
        if type(earlier) == "function" and type(value) == "function" then
            value = Chain(earlier, value, starting and key == "Start")
        end
        target[key] = value
    end
end
