-- The engine calls this after running a component's file, which has filled the global table `entity`.
function __AttachScript__(target)
    for key, value in pairs(entity) do
        target[key] = value
    end
end
