entity.speed = 0.01
function entity:Update()
    self:Turn(0, 1, 0)
    self:Move(0, 0, self.speed)
end
