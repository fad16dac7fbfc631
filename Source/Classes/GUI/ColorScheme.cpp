#include "Classes/GUI/ColorScheme.h"

#include "Classes/Core/Report.h"

namespace BrelkEngine {
namespace {

constexpr Vec4 Grey(float level, float alpha = 1) {
    return Vec4(level, level, level, alpha);
}

const struct {
    const char* name;
    Vec4 color;
} ROLES[COLOR_ROLE_COUNT] = {
    {"background", Grey(0.2f)},
    {"sunken", Grey(0.125f)},
    {"raised", Grey(0.23f)},
    {"border", Grey(0)},
    {"foreground", Grey(1)},
    {"selection", Vec4(0.16f, 0.4737255f, 1, 1)},
    {"highlight", Grey(0.36f)},
    {"selectedText", Grey(1)},
    {"sliderArrow", Grey(0.407f)},
    {"sliderTrack", Grey(0.4f)},
    {"sliderTrackHovered", Grey(0.6f, 1.5f)},
    {"menuBorder", Grey(0.2f)},
    {"popup", Grey(0.1f)},
};

} // namespace

void ClearBackground(ColorScheme& colors) {
    colors[COLOR_BACKGROUND] = Vec4(0);
}

void SinkBackground(ColorScheme& colors) {
    colors[COLOR_BACKGROUND] = colors[COLOR_SUNKEN];
}

const ColorScheme& DefaultColorScheme() {
    static const ColorScheme scheme = [] {
        ColorScheme colors;
        for (int role = 0; role < COLOR_ROLE_COUNT; ++role) colors[role] = ROLES[role].color;
        return colors;
    }();
    return scheme;
}

const char* ColorRoleName(int role) {
    CheckIndex(role, COLOR_ROLE_COUNT);
    return ROLES[role].name;
}

void CheckIndex(int index, size_t count) {
    if (index < 0 || size_t(index) >= count) RuntimeError("Index out of range.");
}

} // namespace BrelkEngine
