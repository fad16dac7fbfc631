#include "Classes/Math/Mat3.h"
#include "Classes/Math/Transform.h"
#include "Classes/Scripting/Bindings/ValueClass.h"

namespace BrelkEngine::Lua {
namespace {

template <class T>
void BindQuaternion(const char* name) {
    using Q = Quaternion<T>;
    using V = Vector<T, 3>;
    Class<Q> type = ValueClass<Q>(name);
    type.template Constructor<T, T, T, T>()
        .template Constructor<const V&>()
        .Field("x", &Q::x)
        .Field("y", &Q::y)
        .Field("z", &Q::z)
        .Field("w", &Q::w)
        .Method("__mul", Overload<const Q&>(&Q::operator*))
        .Method("__mul", Overload<const V&>(&Q::operator*))
        .Method("__unm", &Q::operator-)
        .Method("ToEuler", &Q::ToEuler)
        .Method("Dot", &Q::Dot)
        .Method("Normalize", &Q::Normalize)
        .Method("Inverse", &Q::Inverse)
        .Method("Slerp", &Q::Slerp);
    BindIndexing<T>(type);
}

template <class T>
void BindMatrix(const char* name) {
    using M = Matrix4<T>;
    using V = Vector<T, 3>;
    using Row = Vector<T, 4>;
    using Q = Quaternion<T>;
    Class<M> type = ValueClass<M>(name);
    type.template Constructor<T>()
        .template Constructor<const Row&, const Row&, const Row&, const Row&>()
        .template Constructor<T, T, T, T, T, T, T, T, T, T, T, T, T, T, T, T>()
        .Factory([](const V& position, const Q& rotation, const V& scale) { return M(position, rotation, scale); },
                 V(1))
        .Field("i", &M::i)
        .Field("j", &M::j)
        .Field("k", &M::k)
        .Field("t", &M::t)
        .Method("__mul", Overload<const M&>(&M::operator*))
        .Method("__mul", Overload<const V&>(&M::operator*))
        .Method("__mul", Overload<const Row&>(&M::operator*))
        .Method("MakeRotationX", &M::MakeRotationX)
        .Method("MakeRotationY", &M::MakeRotationY)
        .Method("MakeRotationZ", &M::MakeRotationZ)
        .Method("MakeScale", &M::MakeScale)
        .Method("Frustum", &M::Frustum)
        .Method("Ortho", &M::Ortho)
        .Method("SetTransform", Overload<const V&, const Q&, const V&>(&M::SetTransform))
        .Method("SetRotation", Overload<const Q&>(&M::SetRotation))
        .Method("SetRotation", Overload<const V&>(&M::SetRotation))
        .Method("SetRotation", Overload<T, T, T>(&M::SetRotation))
        .Method("AlignToVector", &M::AlignToVector, 2)
        .Method("SetPosition", &M::SetPosition)
        .Method("GetPosition", &M::GetPosition)
        .Method("GetRotation", &M::GetRotation)
        .Method("GetQuaternion", &M::GetQuaternion)
        .Method("GetScale", &M::GetScale)
        .Method("GetDeterminant", &M::GetDeterminant)
        .Method("Inverse", &M::Inverse)
        .Method("Normalize", &M::Normalize)
        .Method("__index", [](M& m, int row) { return View<Row>{m[row]}; })
        .Method("__newindex", [](M& m, int row, const Row& value) { m[row] = value; });
}

void BindMat3() {
    static constexpr auto IsRow = [](int row) { return row >= 0 && row < 3; };
    Class<Mat3>("Mat3")
        .Constructor<>()
        .Constructor<const Vec3&, const Vec3&, const Vec3&>()
        .Field("i", &Mat3::i)
        .Field("j", &Mat3::j)
        .Field("k", &Mat3::k)
        .Method("__eq", [](const Mat3& a, const Mat3& b) { return a == b; })
        .Method("__mul", &Mat3::operator*)
        .Method("__index", [](const Mat3& m, int row) { return IsRow(row) ? m[row] : Vec3(); })
        .Method("__newindex",
                [](Mat3& m, int row, float value) {
                    if (IsRow(row)) m[row] = Vec3(value);
                })
        .Method("AlignToVector", &Mat3::AlignToVector, 2)
        .Method("GetQuaternion", &Mat3::GetQuaternion);
}

void BindPlane() {
    ValueClass<Plane>("Plane")
        .Constructor<float, float, float, float>()
        .Constructor<const Vec3&, const Vec3&>()
        .Constructor<const Vec3&, const Vec3&, const Vec3&>()
        .Field("x", &Plane::x)
        .Field("y", &Plane::y)
        .Field("z", &Plane::z)
        .Field("w", &Plane::w)
        .Method("__unm", &Plane::operator-)
        .Method("GetNormal", &Plane::GetNormal)
        .Method("DistanceToPoint", Overload<const Vec3&>(&Plane::DistanceToPoint))
        .Method("DistanceToPoint", Overload<float, float, float>(&Plane::DistanceToPoint))
        .Method("Inverse", &Plane::Inverse)
        .Method("Normalize", &Plane::Normalize)
        .Method("IntersectsLine", &Plane::IntersectsLine, false, false);
}

template <class T>
void BindBox(const char* name) {
    using Box = BasicAabb<T>;
    using V = Vector<T, 3>;
    ValueClass<Box>(name)
        .template Constructor<const V&, const V&>()
        .template Constructor<T, T, T, T, T, T>()
        .Field("min", &Box::min)
        .Field("max", &Box::max)
        .Field("center", &Box::center)
        .Field("size", &Box::size)
        .Field("radius", &Box::radius)
        .Method("Update", &Box::Update)
        .Method("Expand", Overload<const Box&>(&Box::Expand))
        .Method("Expand", Overload<const V&>(&Box::Expand))
        .Method("Contains", &Box::Contains)
        .Method("IntersectsAabb", &Box::IntersectsAabb, 0)
        .Method("IntersectsPoint", &Box::IntersectsPoint, 0)
        .Method("IntersectsLine", &Box::IntersectsLine, 0)
        .Method("DistanceToPoint", &Box::DistanceToPoint, 0);
}

/// The forms between two matrices. Those between entities are bound with the entities.
void BindTransformFunctions() {
    using Space = const Mat4&;
    Function("TransformPoint", Overload<const Vec3&, Space, Space>(&TransformPoint));
    Function("TransformPoint", Overload<float, float, float, Space, Space>(&TransformPoint));
    Function("TransformPoint", Overload<const dVec3&, const dMat4&, const dMat4&>(&TransformPoint));
    Function("TransformVector", Overload<const Vec3&, Space, Space>(&TransformVector));
    Function("TransformVector", Overload<float, float, float, Space, Space>(&TransformVector));
    Function("TransformVector", Overload<const dVec3&, const dMat4&, const dMat4&>(&TransformVector));
    Function("TransformNormal", Overload<const Vec3&, Space, Space>(&TransformNormal));
    Function("TransformNormal", Overload<float, float, float, Space, Space>(&TransformNormal));
    Function("TransformRotation", Overload<const Vec3&, Space, Space>(&TransformRotation));
    Function("TransformRotation", Overload<const Quat&, Space, Space>(&TransformRotation));
    Function("TransformPlane", &TransformPlane);
    Function("TransformAABB", Overload<const Aabb&, Space, Space>(&TransformAABB));
}

} // namespace

void BindGeometry() {
    BindQuaternion<float>("Quat");
    BindQuaternion<double>("dQuat");
    BindMatrix<float>("Mat4");
    BindMatrix<double>("dMat4");
    BindMat3();
    BindPlane();
    BindBox<float>("Aabb");
    BindBox<double>("dAabb");
    BindTransformFunctions();
}

} // namespace BrelkEngine::Lua
