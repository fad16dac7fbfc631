#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Core/Object.h"
#include "Classes/Math/Scalar.h"
#include "Classes/Scripting/Lua.h"
#include "Classes/Scripting/Reference.h"

#include <functional>
#include <new>
#include <optional>
#include <tuple>
#include <typeinfo>
#include <vector>

/// Conversions between C++ and Lua values. The templates only choose among ordinary functions, which keeps them cheap
/// to instantiate.
namespace BrelkEngine::Lua {

/// As a parameter, accepts only a Lua function.
struct Callback : Reference {
    using Reference::Reference;

    /// Calls the function, if there is one, and drops its results. Errors are reported as Lua::SetErrorsFatal
    /// describes.
    template <class... Arguments>
    void operator()(const Arguments&... arguments) const;
};

/// A Lua table. As a parameter, accepts only a table.
struct Table : Reference {
    using Reference::Reference;

    /// A new, empty table.
    Table();

    template <class T>
    const Table& Set(const char* key, const T& value) const;

private:
    void StoreTop(const char* key) const;
};

namespace Detail {

struct BoundClass;

using ObjectVisitor = std::function<void(Object*)>;

/// What is known of a C++ class at compile time. There is one for each class, so its address identifies the class.
struct ClassInfo {
    const std::type_info* type = nullptr;
    bool (*isInstance)(const Object*) = nullptr; ///< Null for a value class.
    void (*destroy)(void*) = nullptr;            ///< Null when a value needs no destruction.

    /// Calls the visitor for each object that a value owns; null where it owns none.
    void (*visitOwned)(const void*, const ObjectVisitor&) = nullptr;
    BoundClass* bound = nullptr; ///< Null unless the current state knows the class.
};

template <class T>
constexpr ClassInfo DescribeClass() {
    ClassInfo info{&typeid(T)};
    if constexpr (std::is_base_of_v<Object, T>)
        info.isInstance = [](const Object* object) { return dynamic_cast<const T*>(object) != nullptr; };
    else if constexpr (!std::is_trivially_destructible_v<T>)
        info.destroy = [](void* value) { static_cast<T*>(value)->~T(); };
    return info;
}

template <class T>
inline constinit ClassInfo classInfo = DescribeClass<T>();

enum class Kind { Any, Boolean, Number, Text, Function, Table, List, Instance, Optional };

/// The Lua values that a parameter accepts.
struct Parameter {
    Kind kind = Kind::Any;
    const ClassInfo* instanceOf = nullptr;
    const Parameter* element = nullptr; ///< Of a List or an Optional.
};

/// With `lenient`, a number also passes as text.
bool Accepts(lua_State* L, int index, const Parameter& parameter, bool lenient = false);

// The readers take a positive index whose value Accepts() has passed.
bool IsNilAt(lua_State* L, int index);
bool ReadBool(lua_State* L, int index);
double ReadNumber(lua_State* L, int index);
std::string_view ReadText(lua_State* L, int index);
void ReadJson(lua_State* L, int index, Json& out);
void* ReadValue(lua_State* L, int index);
const std::shared_ptr<Object>& ReadObject(lua_State* L, int index);
int ListSize(lua_State* L, int index);

/// Pushes an element, counted from 1, and gives its stack index.
int PushElement(lua_State* L, int list, int position);
void PopElement(lua_State* L);

void WriteNil(lua_State* L);
void WriteBool(lua_State* L, bool value);
void WriteNumber(lua_State* L, double value);
void WriteText(lua_State* L, std::string_view text);
void WriteJson(lua_State* L, const Json& value);

/// `borrowers` is the number of shared pointers that whoever hands the object over is about to let go of.
void WriteObject(lua_State* L, const Object* object, int borrowers = 0);
void WriteTable(lua_State* L);

/// Pops a key and a value into the table below them.
void StoreEntry(lua_State* L);

/// Pushes a userdata and gives the memory in which to construct the value; FinishValue() then makes it valid.
void* BeginValue(lua_State* L, const ClassInfo& info, size_t size);
void FinishValue(lua_State* L, void* value);

/// Pushes a value that lives inside the userdata at `owner`, so that `box.min.x = 1` changes the box.
void WriteView(lua_State* L, const ClassInfo& info, void* value, int owner);

/// The main thread of the state, with room on its stack.
lua_State* StateWithRoom();

template <class T, template <class...> class Template>
inline constexpr bool isA = false;
template <template <class...> class Template, class... Arguments>
inline constexpr bool isA<Template<Arguments...>, Template> = true;

template <class T>
concept NumberLike = std::is_arithmetic_v<T> || std::is_enum_v<T>;

template <class T>
concept TextLike = std::same_as<T, std::string> || std::same_as<T, String> || std::same_as<T, WString> ||
                   std::same_as<T, std::string_view>;

template <class T>
constexpr Parameter DescribeParameter();

template <class T>
inline constexpr Parameter parameter = DescribeParameter<T>();

template <class T>
constexpr Parameter DescribeParameter() {
    if constexpr (std::same_as<T, Json> || std::same_as<T, Reference>)
        return {Kind::Any};
    else if constexpr (std::same_as<T, bool>)
        return {Kind::Boolean};
    else if constexpr (NumberLike<T>)
        return {Kind::Number};
    else if constexpr (TextLike<T>)
        return {Kind::Text};
    else if constexpr (std::same_as<T, Callback>)
        return {Kind::Function};
    else if constexpr (std::same_as<T, Table>)
        return {Kind::Table};
    else if constexpr (isA<T, std::vector>)
        return {Kind::List, nullptr, &parameter<typename T::value_type>};
    else if constexpr (isA<T, std::optional>)
        return {Kind::Optional, nullptr, &parameter<typename T::value_type>};
    else if constexpr (isA<T, std::shared_ptr>)
        return {Kind::Optional, nullptr, &parameter<std::remove_const_t<typename T::element_type>>};
    else {
        static_assert(std::is_class_v<T>, "Lua cannot supply this parameter; take a reference or a shared_ptr");
        return {Kind::Instance, &classInfo<T>};
    }
}

/// Gives instances of classes by reference and everything else by value.
template <class T>
decltype(auto) Read(lua_State* L, int index) {
    if constexpr (std::same_as<T, Json>) {
        T value;
        ReadJson(L, index, value);
        return value;
    } else if constexpr (std::same_as<T, bool>)
        return ReadBool(L, index);
    else if constexpr (std::is_floating_point_v<T>)
        return static_cast<T>(ReadNumber(L, index));
    else if constexpr (std::same_as<T, uint64_t>) {
        // A negative size must stay out of range instead of becoming zero.
        const double number = ReadNumber(L, index);
        return number < 0 ? static_cast<T>(SaturateCast<int64_t>(number)) : SaturateCast<T>(number);
    } else if constexpr (std::same_as<T, int>) {
        // A colour keeps its bits. What needs more of them only stands for a large number.
        const double number = ReadNumber(L, index);
        return number >= 0x1p31 && number < 0x1p32 ? static_cast<int>(static_cast<uint32_t>(number))
                                                   : SaturateCast<int>(number);
    } else if constexpr (NumberLike<T>)
        return static_cast<T>(SaturateCast<int64_t>(ReadNumber(L, index)));
    else if constexpr (TextLike<T>)
        return T(ReadText(L, index));
    else if constexpr (std::is_base_of_v<Reference, T>)
        return T(L, index);
    else if constexpr (isA<T, std::vector>) {
        T list;
        for (int position = 1, size = ListSize(L, index); position <= size; ++position) {
            list.push_back(Read<typename T::value_type>(L, PushElement(L, index, position)));
            PopElement(L);
        }
        return list;
    } else if constexpr (isA<T, std::optional>)
        return IsNilAt(L, index) ? T() : T(Read<typename T::value_type>(L, index));
    else if constexpr (isA<T, std::shared_ptr>)
        return std::static_pointer_cast<typename T::element_type>(ReadObject(L, index));
    else if constexpr (std::is_base_of_v<Object, T>)
        return static_cast<T&>(*ReadObject(L, index));
    else
        return *static_cast<T*>(ReadValue(L, index));
}

template <class T>
void Write(lua_State* L, const T& value) {
    if constexpr (std::same_as<T, Json>)
        WriteJson(L, value);
    else if constexpr (std::same_as<T, bool>)
        WriteBool(L, value);
    else if constexpr (NumberLike<T>)
        WriteNumber(L, static_cast<double>(value));
    else if constexpr (std::is_null_pointer_v<T> || std::same_as<T, std::nullopt_t>)
        WriteNil(L);
    else if constexpr (std::same_as<T, WString>)
        WriteText(L, value.ToUtf8());
    else if constexpr (std::is_convertible_v<T, std::string_view>)
        WriteText(L, value);
    else if constexpr (std::is_base_of_v<Reference, T>)
        value.Push(L);
    else if constexpr (isA<T, std::optional>)
        value ? Write(L, *value) : WriteNil(L);
    else if constexpr (isA<T, std::shared_ptr>)
        WriteObject(L, value.get(), 1);
    else if constexpr (isA<T, std::weak_ptr>)
        WriteObject(L, value.lock().get(), 1);
    else if constexpr (std::is_pointer_v<T>)
        WriteObject(L, value);
    else if constexpr (std::is_base_of_v<Object, T>)
        WriteObject(L, &value);
    else if constexpr (requires { std::begin(value); }) {
        WriteTable(L);
        [[maybe_unused]] int position = 0;
        for (const auto& element : value) {
            if constexpr (requires { typename T::mapped_type; }) {
                Write(L, element.first);
                Write(L, element.second);
            } else {
                WriteNumber(L, ++position);
                Write(L, element);
            }
            StoreEntry(L);
        }
    } else {
        static_assert(alignof(T) <= alignof(double), "Lua does not align userdata this strictly");
        FinishValue(L, new (BeginValue(L, classInfo<T>, sizeof(T))) T(value));
    }
}

} // namespace Detail

/// Pushes any value that a bound function could return.
template <class T>
void Push(const T& value) {
    Detail::Write(Detail::StateWithRoom(), value);
}

/// The value at a stack index, if a parameter of type T would accept it.
template <class T>
std::optional<T> To(int index = -1) {
    lua_State* L = Detail::StateWithRoom();
    if (index < 0) index += GetStackSize() + 1;
    if (!Detail::Accepts(L, index, Detail::parameter<T>)) return std::nullopt;
    return Detail::Read<T>(L, index);
}

/// The referenced value as a T, if it is one.
template <class T>
std::optional<T> To(const Reference& reference) {
    const StackGuard guard;
    reference.Push();
    return To<T>();
}

/// The referenced value as an object of that class, or null when it is anything else.
template <class T>
std::shared_ptr<T> ToObject(const Reference& reference) {
    return To<std::shared_ptr<T>>(reference).value_or(nullptr);
}

template <class... Arguments>
void Callback::operator()(const Arguments&... arguments) const {
    if (!*this) return;
    const StackGuard guard;
    Push();
    (Lua::Push(arguments), ...);
    Call(sizeof...(arguments), 0);
}

template <class T>
const Table& Table::Set(const char* key, const T& value) const {
    Lua::Push(value);
    StoreTop(key);
    return *this;
}

} // namespace BrelkEngine::Lua
