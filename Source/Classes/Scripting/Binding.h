#pragma once

#include "Classes/Scripting/Marshal.h"

#include <cstring>
#include <initializer_list>
#include <utility>

/// Makes C++ functions and classes available to scripts. Docs/Bindings.md shows how to use it.
namespace BrelkEngine::Lua {

/// As a result: a piece of the value in the first argument, which a script may change in place, as in `m[3][0] = 1`.
template <class T>
struct View {
    T& value;
};

namespace Detail {

/// One way to call a name. All that depends on the C++ signature is in `invoke`, which functions of one signature
/// share.
struct Form {
    /// Converts the arguments, which have been checked, calls the target and gives the number of results.
    int (*invoke)(lua_State*, const Form&);
    const Parameter* const* parameters;
    int parameterCount;
    const Parameter* result; ///< Null when there is none.

    /// A pointer to a function, a member function or a data member.
    alignas(void*) unsigned char target[2 * sizeof(void*)];
};

Form MakeForm(int (*invoke)(lua_State*, const Form&), const Parameter* const* parameters, const Parameter* result,
              const void* target, size_t targetSize);

template <class... Types>
inline constexpr const Parameter* parameterList[] = {&parameter<std::remove_cvref_t<Types>>..., nullptr};

/// What scripts get for a C++ result, in the terms of the parameter that would take it back.
template <class Result>
constexpr const Parameter* DescribeResult();

template <class Element>
inline constexpr Parameter resultList{Kind::List, nullptr, DescribeResult<Element>()};

template <class Result>
constexpr const Parameter* DescribeResult() {
    using T = std::remove_cvref_t<Result>;
    if constexpr (std::is_void_v<T>)
        return nullptr;
    else if constexpr (std::same_as<T, Json> || isA<T, std::tuple> || isA<T, std::pair>)
        return &parameter<Reference>;
    else if constexpr (std::same_as<T, WString> || std::is_convertible_v<T, std::string_view>)
        return &parameter<std::string>;
    else if constexpr (isA<T, View>)
        return DescribeResult<decltype(T::value)>();
    else if constexpr (isA<T, std::optional>)
        return DescribeResult<typename T::value_type>();
    else if constexpr (isA<T, std::weak_ptr>)
        return DescribeResult<typename T::element_type>();
    else if constexpr (std::is_pointer_v<T>)
        return DescribeResult<std::remove_pointer_t<T>>();
    else if constexpr (requires { typename T::mapped_type; })
        return &parameter<Table>;
    else if constexpr (requires(const T& range) { std::begin(range); })
        return &resultList<decltype(*std::begin(std::declval<const T&>()))>;
    else
        return &parameter<T>;
}

template <class Pointer>
Pointer TargetOf(const Form& form) {
    Pointer pointer;
    std::memcpy(&pointer, form.target, sizeof pointer);
    return pointer;
}

template <class T>
int WriteResults(lua_State* L, const T& result) {
    if constexpr (isA<T, std::tuple> || isA<T, std::pair>) {
        std::apply([L](const auto&... values) { (Write(L, values), ...); }, result);
        return std::tuple_size_v<T>;
    } else if constexpr (isA<T, View>) {
        WriteView(L, classInfo<std::remove_reference_t<decltype(result.value)>>, &result.value, 1);
        return 1;
    } else {
        Write(L, result);
        return 1;
    }
}

/// A result as it is written. Pointers are copied even where the engine gives a reference to its own, since the number
/// of owners tells whether scripts are the only ones.
template <class Result, class T = std::remove_cvref_t<Result>>
using Written = std::conditional_t<isA<T, std::shared_ptr> || isA<T, std::vector>, T, Result>;

template <class Result, class Indices, class... Arguments>
struct Thunks;

template <class Result, int... I, class... Arguments>
struct Thunks<Result, std::integer_sequence<int, I...>, Arguments...> {
    static int Free([[maybe_unused]] lua_State* L, const Form& form) {
        const auto function = TargetOf<Result (*)(Arguments...)>(form);
        if constexpr (std::is_void_v<Result>) {
            function(Read<std::remove_cvref_t<Arguments>>(L, I + 1)...);
            return 0;
        } else {
            return WriteResults(L, Written<Result>(function(Read<std::remove_cvref_t<Arguments>>(L, I + 1)...)));
        }
    }

    template <class Self, class Pointer>
    static int Member(lua_State* L, const Form& form) {
        const auto method = TargetOf<Pointer>(form);
        Self& self = Read<Self>(L, 1);
        if constexpr (std::is_void_v<Result>) {
            (self.*method)(Read<std::remove_cvref_t<Arguments>>(L, I + 2)...);
            return 0;
        } else {
            return WriteResults(L, Written<Result>((self.*method)(Read<std::remove_cvref_t<Arguments>>(L, I + 2)...)));
        }
    }
};

template <class Result, class... Arguments>
using ThunksFor = Thunks<Result, std::make_integer_sequence<int, sizeof...(Arguments)>, Arguments...>;

template <class Self, class Result, class... Arguments>
Form FormOf(Result (*function)(Arguments...)) {
    return MakeForm(&ThunksFor<Result, Arguments...>::Free, parameterList<Arguments...>, DescribeResult<Result>(),
                    &function, sizeof function);
}

template <class Self, class Result, class Owner, class... Arguments>
Form FormOf(Result (Owner::*method)(Arguments...)) {
    return MakeForm(&ThunksFor<Result, Arguments...>::template Member<Self, decltype(method)>,
                    parameterList<Self, Arguments...>, DescribeResult<Result>(), &method, sizeof method);
}

template <class Self, class Result, class Owner, class... Arguments>
Form FormOf(Result (Owner::*method)(Arguments...) const) {
    return MakeForm(&ThunksFor<Result, Arguments...>::template Member<Self, decltype(method)>,
                    parameterList<Self, Arguments...>, DescribeResult<Result>(), &method, sizeof method);
}

/// A lambda must capture nothing. As a function pointer it needs no thunk of its own.
template <class Self, class Lambda>
    requires std::is_class_v<Lambda>
Form FormOf(Lambda lambda) {
    return FormOf<Self>(+lambda);
}

template <class Self, class Value, bool WRITABLE>
int GetMember(lua_State* L, const Form& form) {
    Value& value = Read<Self>(L, 1).*TargetOf<Value Self::*>(form);
    if constexpr (WRITABLE && !std::is_base_of_v<Object, Self> && std::is_class_v<Value> &&
                  std::is_trivially_copyable_v<Value> && !requires { std::begin(value); })
        WriteView(L, classInfo<Value>, &value, 1);
    else
        Write(L, Written<Value&>(value));
    return 1;
}

template <class Self, class Value>
int SetMember(lua_State* L, const Form& form) {
    Read<Self>(L, 1).*TargetOf<Value Self::*>(form) = Read<Value>(L, 2);
    return 0;
}

template <class T, class... Arguments>
auto Construct(Arguments... arguments) {
    if constexpr (std::is_base_of_v<Object, T>)
        return std::make_shared<T>(arguments...);
    else
        return T(arguments...);
}

template <class... Arguments>
struct OverloadPicker {
    template <class Result>
    constexpr auto operator()(Result (*function)(Arguments...)) const {
        return function;
    }
    template <class Result, class Owner>
    constexpr auto operator()(Result (Owner::*method)(Arguments...)) const {
        return method;
    }
    template <class Result, class Owner>
    constexpr auto operator()(Result (Owner::*method)(Arguments...) const) const {
        return method;
    }
};

// Those that take a `defaultCount` pop that many values, which stand in for omitted last arguments.
void AddFunction(const char* name, const Form& form, int defaultCount);
BoundClass& AddClass(ClassInfo& info, ClassInfo* base, const char* name);
void AddConstructor(BoundClass& owner, const Form& form, int defaultCount);
void AddMethod(BoundClass& owner, const char* name, const Form& form, int defaultCount);
void AddGetter(BoundClass& owner, const char* name, const Form& form);
void AddSetter(BoundClass& owner, const char* name, const Form& form);
void SetDebugHook(BoundClass& owner, const Form& form);
void SetFieldHook(BoundClass& owner, const Form& form);

} // namespace Detail

/// Picks one of a set of overloads: `Overload<const Vec3&, bool>(&Entity::SetPosition)`.
template <class... Arguments>
inline constexpr Detail::OverloadPicker<Arguments...> Overload;

/// Binds a global function, or adds a form to it. Forms are tried in order. `defaults` belong to the last parameters.
template <class Target, class... Defaults>
void Function(const char* name, Target target, Defaults... defaults) {
    (Push(defaults), ...);
    Detail::AddFunction(name, Detail::FormOf<void>(target), sizeof...(Defaults));
}

/// Sets a global. Setting a function's name to nullptr lets it be bound afresh.
template <class T>
void Global(const char* name, const T& value) {
    Push(value);
    SetGlobal(name);
}

struct Constant {
    template <Detail::NumberLike T>
    Constant(const char* name, T value) : name(name), value(static_cast<double>(value)) {}

    const char* name;
    double value;
};

void Constants(std::initializer_list<Constant> constants);

/// A constant that has the same name in Lua as in C++.
#define BRELK_CONSTANT(name) ::BrelkEngine::Lua::Constant(#name, name)

/// Binds T as the global table `name`, or adds to it. A class derived from Object is shared with Lua, and `Base` is its
/// nearest bound base. Any other class is copied.
template <class T,
          class Base = std::conditional_t<std::is_base_of_v<Object, T> && !std::same_as<T, Object>, Object, void>>
class Class {
public:
    explicit Class(const char* name) : bound(Detail::AddClass(Detail::classInfo<T>, BaseInfo(), name)) {}

    /// Lets scripts call the class table, as in `Vec3(1, 2, 3)`.
    template <class... Arguments>
    Class& Constructor() {
        return Factory(&Detail::Construct<T, Arguments...>);
    }

    /// The same with any function.
    template <class Target, class... Defaults>
    Class& Factory(Target target, Defaults... defaults) {
        (Push(defaults), ...);
        Detail::AddConstructor(bound, Detail::FormOf<T>(target), sizeof...(Defaults));
        return *this;
    }

    /// Binds a member function, or a function whose first parameter is the object, as Function() does. The name may be
    /// a metamethod's, such as "__add"; "__index" and "__newindex" receive the keys that are not strings.
    template <class Target, class... Defaults>
    Class& Method(const char* name, Target target, Defaults... defaults) {
        (Push(defaults), ...);
        Detail::AddMethod(bound, name, Detail::FormOf<T>(target), sizeof...(Defaults));
        return *this;
    }

    template <class Getter>
    Class& Property(const char* name, Getter getter) {
        Detail::AddGetter(bound, name, Detail::FormOf<T>(getter));
        return *this;
    }

    template <class Getter, class Setter>
    Class& Property(const char* name, Getter getter, Setter setter) {
        Detail::AddGetter(bound, name, Detail::FormOf<T>(getter));
        Detail::AddSetter(bound, name, Detail::FormOf<T>(setter));
        return *this;
    }

    /// Names the members by which a value owns objects, for the garbage collection.
    template <auto... MEMBERS>
    Class& Owns() {
        Detail::classInfo<T>.visitOwned = [](const void* value, const Detail::ObjectVisitor& visit) {
            (visit((static_cast<const T*>(value)->*MEMBERS).get()), ...);
        };
        return *this;
    }

    /// A data member as a property.
    template <class Value, class Owner>
    Class& Field(const char* name, Value Owner::* member) {
        using namespace Detail;
        Value T::* const own = member;
        AddGetter(bound, name,
                  MakeForm(&GetMember<T, Value, true>, parameterList<T>, DescribeResult<Value>(), &own, sizeof own));
        AddSetter(bound, name, MakeForm(&SetMember<T, Value>, parameterList<T, Value>, nullptr, &own, sizeof own));
        return *this;
    }

    template <class Value, class Owner>
    Class& ReadOnlyField(const char* name, Value Owner::* member) {
        using namespace Detail;
        Value T::* const own = member;
        AddGetter(bound, name,
                  MakeForm(&GetMember<T, Value, false>, parameterList<T>, DescribeResult<Value>(), &own, sizeof own));
        return *this;
    }

    /// Adds this class's entries to the `debug` table, after those of its bases.
    Class& Debug(void (*describe)(T&, const Table&)) {
        Detail::SetDebugHook(bound, Detail::FormOf<T>(describe));
        return *this;
    }

    /// `hook(object, name, isFunction)` runs after a script field of this class or a derived one was assigned.
    template <class Target>
    Class& OnFieldSet(Target hook) {
        Detail::SetFieldHook(bound, Detail::FormOf<T>(hook));
        return *this;
    }

private:
    static Detail::ClassInfo* BaseInfo() {
        if constexpr (std::is_void_v<Base>) {
            return nullptr;
        } else {
            static_assert(std::is_base_of_v<Base, T> && std::is_base_of_v<Object, Base>);
            return &Detail::classInfo<Base>;
        }
    }

    Detail::BoundClass& bound;
};

} // namespace BrelkEngine::Lua
