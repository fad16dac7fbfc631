#include "Classes/Core/Report.h"
#include "Classes/Math/Vector.h"
#include "Classes/Scripting/Bindings/ValueClass.h"
#include "Classes/Scripting/Dispatch.h"

#include <functional>

namespace BrelkEngine::Lua {
namespace {

/// Integer vectors calculate in doubles, so that nothing a script passes can overflow or trap.
template <class V, class Operation>
V Calculate(const V& a, const V& b) {
    using T = typename V::Component;
    if constexpr (std::is_floating_point_v<T>) {
        return Operation()(a, b);
    } else {
        V result;
        for (int i = 0; i < V::SIZE; ++i) {
            const double value = Operation()(static_cast<double>(a[i]), static_cast<double>(b[i]));
            Assert(std::isfinite(value), "Division by zero.");
            result[i] = SaturateCast<T>(value);
        }
        return result;
    }
}

/// The metamethod of an operator whose operands mostly need no search for a form.
template <class Operation, class V>
int CalculateDirectly(lua_State* L) {
    const V* a = Detail::ToValue<V>(L, 1);
    const V* b = Detail::ToValue<V>(L, 2);
    if (a && b)
        Detail::Write(L, Operation()(*a, *b));
    else if (a && lua_type(L, 2) == LUA_TNUMBER)
        Detail::Write(L, Operation()(*a, V(static_cast<typename V::Component>(lua_tonumber(L, 2)))));
    else
        return Detail::CallOverloads(L);
    return 1;
}

template <class Operation, class V>
void BindOperator(Class<V>& type, const char* metamethod) {
    using T = typename V::Component;
    type.Method(metamethod, &Calculate<V, Operation>)
        .Method(metamethod, [](const V& a, T b) { return Calculate<V, Operation>(a, V(b)); })
        .Method(metamethod, [](T a, const V& b) { return Calculate<V, Operation>(V(a), b); });
    if constexpr (std::is_floating_point_v<T>)
        Detail::ReplaceMetamethod(Detail::classInfo<V>, metamethod, CalculateDirectly<Operation, V>);
}

template <class T, int N>
void BindComponents(Class<Vector<T, N>>& type) {
    using V = Vector<T, N>;
    type.template Constructor<T>().Field("x", &V::x).Field("y", &V::y);
    if constexpr (N == 2) {
        type.template Constructor<T, T>();
    } else {
        type.Field("z", &V::z).Field("r", &V::x).Field("g", &V::y).Field("b", &V::z);
        type.template Constructor<const Vector<T, N - 1>&, T>().Method("xy", &V::xy).Method("xz", &V::xz);
    }
    if constexpr (N == 3) type.template Constructor<T, T, T>().template Constructor<T, T>();
    if constexpr (N == 4)
        type.template Constructor<T, T, T, T>().Field("w", &V::w).Field("a", &V::w).Method("xyz", &V::xyz);
    BindIndexing<T>(type);
}

template <class T, int N>
void BindVector(const char* name) {
    using V = Vector<T, N>;
    Class<V> type = ValueClass<V>(name);
    BindComponents(type);
    BindOperator<std::plus<>>(type, "__add");
    BindOperator<std::minus<>>(type, "__sub");
    BindOperator<std::multiplies<>>(type, "__mul");
    BindOperator<std::divides<>>(type, "__div");
    type.Method("__unm", [](const V& v) { return Calculate<V, std::minus<>>({}, v); })
        .Method("__lt", [](const V& a, const V& b) { return a < b; });

    if constexpr (std::is_floating_point_v<T>) {
        using OtherPrecision = std::conditional_t<std::same_as<T, float>, double, float>;
        type.template Constructor<const Vector<OtherPrecision, N>&>()
            .template Constructor<const Vector<int32_t, N>&>()
            .Method("Length", &V::Length)
            .Method("Normalize", &V::Normalize)
            .Method("Dot", &V::Dot)
            .Method("Distance", &V::Distance)
            .Method("DistanceToPoint", &V::DistanceToPoint);
        if constexpr (N == 3) type.Method("Cross", Overload<const V&>(&V::Cross));
    }
}

} // namespace

void BindVectors() {
    BindVector<float, 2>("Vec2");
    BindVector<float, 3>("Vec3");
    BindVector<float, 4>("Vec4");
    BindVector<double, 2>("dVec2");
    BindVector<double, 3>("dVec3");
    BindVector<double, 4>("dVec4");
    BindVector<int32_t, 2>("iVec2");
    BindVector<int32_t, 3>("iVec3");
    BindVector<int32_t, 4>("iVec4");
}

} // namespace BrelkEngine::Lua
