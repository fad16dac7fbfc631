#pragma once

#include "Classes/GUI/Widgets/PropertyGroup.h"

namespace BrelkEngine {

class Slider;

enum PropertyGridStyle {
    PROPERTYGRID_DEFAULT = 0,
    PROPERTYGRID_FLAT = 1, ///< the headers' outer border lines fall outside the grid
};

/// A sheet of groups of labelled editors. For every action or selection of an editor it emits EVENT_WIDGETACTION with
/// that event's data, the editor as extra and "group:property" as text.
class PropertyGrid : public Widget {
public:
    PropertyGrid() : Widget("PropertyGrid") {}

    /// Gives the existing group if there is one of this name. Null in a grid that CreatePropertyGrid() has not made.
    std::shared_ptr<PropertyGroup> AddGroup(const WString& name, std::shared_ptr<Icon> groupIcon = nullptr);
    std::shared_ptr<PropertyGroup> FindGroup(const WString& name) const;

    /// Closes the groups up; call it after adding or removing rows.
    void ArrangeGroups();

    /// The setters emit nothing, and do nothing when there is no such property.
    void SetPropertyState(const WString& group, const WString& name, WidgetState newState);
    void SetPropertyState(const WString& group, const WString& name, bool on);
    void SetPropertyValue(const WString& group, const WString& name, double number);
    void SetPropertyValue(const WString& group, const WString& name, const Vec2& vector);
    void SetPropertyValue(const WString& group, const WString& name, const Vec3& vectorOrColor);
    void SetPropertyValue(const WString& group, const WString& name, const Vec4& vectorOrColor);
    void SetPropertyText(const WString& group, const WString& name, const WString& newText);
    void SelectPropertyItem(const WString& group, const WString& name, int index);

    /// Scrolls so that a stretch of the grid, given from the top of what is shown now, is in view.
    void EnsureVisible(int y, int height);

    void MouseWheel(int delta, int x, int y) override;

protected:
    void CreateKids() override;
    void ArrangeKids() override { ArrangeGroups(); }

private:
    friend class PropertyGroup;

    std::shared_ptr<Widget> FindProperty(const WString& group, const WString& name) const;
    int MeasureGroups() const;
    void Watch(const std::shared_ptr<Widget>& editor, const WString& path);

    std::vector<std::shared_ptr<PropertyGroup>> groups;
    std::shared_ptr<Widget> contentPanel;

    /// Shown while the groups are taller than the grid.
    std::shared_ptr<Slider> scrollbar;
};

/// Null without a parent.
std::shared_ptr<PropertyGrid> CreatePropertyGrid(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                                 int style = PROPERTYGRID_DEFAULT);

} // namespace BrelkEngine
