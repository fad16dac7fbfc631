#pragma once

#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Widgets/Spinner.h"

namespace BrelkEngine {

enum VectorEditStyle {
    VECTOREDIT_VEC2 = 1,
    VECTOREDIT_VEC3 = 2,
    VECTOREDIT_VEC4 = 4,
    VECTOREDIT_INTEGER = 8,
};

/// A labelled spinner for each component of a vector. Emits EVENT_WIDGETACTION and the focus events, without data,
/// in place of its spinners.
class VectorEdit : public Widget {
public:
    VectorEdit() : Widget("VectorEdit") {}

    /// One for each component; values are read and written on them.
    const std::vector<std::shared_ptr<Spinner>>& GetSpinners() const { return ownSpinners; }
    const std::vector<std::shared_ptr<Spinner>>& spinners = ownSpinners;
    const std::vector<std::shared_ptr<Label>>& GetLabels() const { return labels; }

    /// Both also apply to the spinners.
    void SetRange(double minimum, double maximum, double step = 1) override;
    using Widget::SetColor;
    void SetColor(float r, float g, float b, float a = 1, int role = COLOR_BACKGROUND, int fade = 0) override;

protected:
    void CreateKids() override;
    void ArrangeKids() override;
    void ColorKids() override;

private:
    bool HandleSpinnerEvent(int component, const Event& event);

    std::vector<std::shared_ptr<Spinner>> ownSpinners;
    std::vector<std::shared_ptr<Label>> labels;
};

/// Null without a parent.
std::shared_ptr<VectorEdit> CreateVectorEdit(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                             int style = VECTOREDIT_VEC3);

} // namespace BrelkEngine
