#include "Classes/Core/GameEngine.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/GUI/Interface.h"
#include "Classes/Images/Icon.h"

namespace BrelkEngine {
namespace {

std::shared_ptr<Icon> PolygonIcon(int width, int height, const char* points) {
    const String w(width), h(height);
    const String svg = "<svg width='" + w + "px' height='" + h + "px' viewBox='0 0 " + w + " " + h +
                       "'><polygon fill='#FFFFFF' points='" + points + "'/></svg>";
    return LoadIcon(CreateBufferStream(CreateBuffer(svg.data(), svg.size())));
}

struct BuiltIcons : DefaultIcons {
    BuiltIcons() {
        knobRightIcon = PolygonIcon(18, 9, "13.549,0 17.727,4.5 13.549,9 0,9 0,0");
        knobDownIcon = PolygonIcon(9, 18, "9,13.549 4.5,17.728 0,13.549 0,0 9,0");
        arrowRightIcon = nodeCollapsedIcon = PolygonIcon(10, 13, "1.922,12.5 8.078,6.501 1.922,0.5");
        arrowLeftIcon = PolygonIcon(10, 13, "8.078,0.498 1.922,6.497 8.078,12.498");
        arrowUpIcon = PolygonIcon(13, 10, "12.5,8.633 6.501,2.477 0.5,8.633");
        arrowDownIcon = comboArrowIcon = PolygonIcon(13, 10, "0.5,2.477 6.499,8.633 12.5,2.477");
        nodeExpandedIcon = PolygonIcon(13, 13, "2.202,10.781 10.797,10.797 10.797,2.203");
        checkIcon = PolygonIcon(16, 16,
                                "14.223,5.228 12.689,3.694 6.333,10.051 3.31,7.027 1.777,8.561 6.319,13.102 "
                                "6.333,13.088 6.348,13.102");
    }
};

} // namespace

const DefaultIcons& GetDefaultIcons() {
    return Core::Global<BuiltIcons>();
}

} // namespace BrelkEngine
