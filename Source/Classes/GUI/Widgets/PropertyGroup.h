#pragma once

#include "Classes/GUI/Widget.h"

namespace BrelkEngine {

class PropertyGrid;

/// The editor of a row. Every other number gives a TextField too.
enum PropertyKind {
    PROPERTY_TEXT = 0,
    PROPERTY_NUMBER = 1, ///< Spinner
    PROPERTY_VEC2 = 2,   ///< VectorEdit, like the next two
    PROPERTY_VEC3 = 3,
    PROPERTY_VEC4 = 4,
    PROPERTY_COLOR = 6,   ///< ColorEdit
    PROPERTY_BOOLEAN = 7, ///< check box
    PROPERTY_CHOICE = 9,  ///< ComboBox
    PROPERTY_PATH = 10,   ///< PathEdit, like the next
    PROPERTY_FILE = 11,
    PROPERTY_LABEL = 12,
    PROPERTY_LINK = 13,
};

/// A header that folds the labelled rows beneath it. Made by PropertyGrid::AddGroup().
class PropertyGroup : public Object {
public:
    const WString& GetName() const { return name; }

    /// Appends a row and returns its editor. `flags` is the style of a colour, choice or path editor.
    std::shared_ptr<Widget> AddProperty(const WString& label, int kind = PROPERTY_TEXT, int flags = 0);

    /// The editor of the first row with exactly this label, or null.
    std::shared_ptr<Widget> FindProperty(const WString& label) const;
    void Clear();

    /// False without such a row. Only a colour editor is changed.
    bool SetPropertyColor(const WString& label, const Vec4& color);

    /// All zero without such a row.
    Vec4 GetPropertyColor(const WString& label) const;

    void SetHidden(bool hide);
    bool GetHidden() const { return hidden; }
    void Expand() { SetExpanded(true); }
    void Collapse() { SetExpanded(false); }
    void Toggle() { SetExpanded(!expanded); }
    bool GetCollapsed() const { return !expanded; }

private:
    friend class PropertyGrid;

    void Build(const std::shared_ptr<Widget>& parent, int top, const std::shared_ptr<Icon>& icon);
    std::shared_ptr<Widget> CreateEditor(const std::shared_ptr<Widget>& row, int kind, int flags) const;
    void SetExpanded(bool expand);
    int Scaled(float pixels) const;

    WString name;
    bool hidden = false, expanded = true;
    std::weak_ptr<PropertyGrid> grid;
    std::shared_ptr<Widget> header, arrow, body;
};

} // namespace BrelkEngine
