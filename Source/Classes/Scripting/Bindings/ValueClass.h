#pragma once

#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {

/// What all math classes share: construction by default and by copy, comparison and text.
template <class T>
Class<T> ValueClass(const char* name) {
    return Class<T>(name)
        .template Constructor<>()
        .template Constructor<const T&>()
        .Method("__eq", [](const T& a, const T& b) { return a == b; })
        .Method("__tostring", &T::ToString)
        .Method("ToString", &T::ToString);
}

/// Lets scripts use `value[index]`, counted from 0 as in C++.
template <class Element, class T>
void BindIndexing(Class<T>& type) {
    type.Method("__index", [](const T& value, int index) -> Element { return value[index]; })
        .Method("__newindex", [](T& value, int index, const Element& element) { value[index] = element; });
}

} // namespace BrelkEngine::Lua
