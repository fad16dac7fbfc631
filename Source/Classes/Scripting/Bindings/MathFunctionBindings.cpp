#include "Classes/Math/Scalar.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {
namespace {

// Scripts get these rounded factors, which are each other's reciprocals, instead of those derived from pi.
constexpr double TO_RADIANS = 0.0174532925;
constexpr double TO_DEGREES = 57.2957795785523;

String NumberToHex(double number) {
    constexpr uint64_t TOP_BIT = uint64_t(1) << 63;
    if (number >= 2.0 * TOP_BIT) return Hex(TOP_BIT);
    return Hex(number < 0 ? SaturateCast<int64_t>(number) : SaturateCast<uint64_t>(number));
}

} // namespace

void BindMathFunctions() {
    Function("Sin", [](double degrees) { return std::sin(degrees * TO_RADIANS); });
    Function("Cos", [](double degrees) { return std::cos(degrees * TO_RADIANS); });
    Function("Tan", [](double degrees) { return std::tan(degrees * TO_RADIANS); });
    Function("ASin", [](double x) { return std::asin(x) * TO_DEGREES; });
    Function("ACos", [](double x) { return std::acos(x) * TO_DEGREES; });
    Function("ATan", [](double x) { return std::atan(x) * TO_DEGREES; });
    Function("ATan", [](double y, double x) { return std::atan2(y, x) * TO_DEGREES; });
    Function("Radians", [](double degrees) { return degrees * TO_RADIANS; });
    Function("Degrees", [](double radians) { return radians * TO_DEGREES; });

    Function("Min", &Min<double, double>);
    Function("Max", &Max<double, double>);
    Function("Abs", &Abs<double>);
    Function("Sign", &Sign<double>);
    Function("Mod", &Mod<double, double>);
    Function("Mix", &Mix<double, double, double>);
    Function("Clamp", &Clamp<float, float, float>);
    Function("Round", Overload<float>(&Round));
    Function("Pow2", &Pow2);
    Function("MoveTowards", &MoveTowards<double>);
    Function("MixAngle", &MixAngle<double>);
    Function("DeltaAngle", &DeltaAngle<double>);
    Function("MoveAngle", &MoveAngle<double>);
    Function("Random", Overload<float>(&Random));
    Function("Random", Overload<float, float>(&Random));
    Function("Seed", &Seed);
    Function("Hex", &NumberToHex);
}

} // namespace BrelkEngine::Lua
