-- Slides from side to side, and lies down for a while once it is hit.

local DOWN_TIME = 2000 -- milliseconds

entity.reach = 3     -- metres to either side
entity.speed = 0.03  -- degrees for each millisecond

function entity:Start()
    self.middle = self.position
end

function entity:Hit()
    self.upAgain = self.world:GetTime() + DOWN_TIME
end

function entity:Update()
    local now = self.world:GetTime()
    if self.upAgain and now >= self.upAgain then self.upAgain = nil end
    if not self.upAgain then
        self.position = self.middle + Vec3(Sin(now * self.speed) * self.reach, 0, 0)
    end
    self.rotation = Vec3(self.upAgain and 85 or 0, 0, 0)
end
