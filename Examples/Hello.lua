-- A first script: ./run script Examples/Hello.lua

Print("Hello from Brelk!")

-- Space is left-handed, with +Y up and +Z forward. Angles are degrees: pitch, yaw, roll.
local turn = Quat(Vec3(0, 90, 0))
local stand = Mat4(Vec3(10, 0, 0), turn)
local ahead = stand * Vec3(0, 0, 2)
Print("Two steps ahead of someone who stands at x = 10 and has turned right is x = " .. Round(ahead.x) .. ".")

-- Files and memory are both streams.
local stream = CreateBufferStream()
stream:WriteLine("Grüße")
stream:Seek(0)
Print("Read back: " .. stream:ReadLine())

-- Listeners see an event first. One that returns false keeps it out of the queue.
local EVENT_GREETING = 5000
ListenEvent(EVENT_GREETING, nil, function(event, name)
    Print(name .. " received the number " .. event.data .. ".")
    return false
end, "The listener")
EmitEvent(EVENT_GREETING, nil, 42)
