#pragma once

#include "Classes/Core/String.h"

#include <memory>

namespace BrelkEngine {

/// Root of the engine's classes. Objects are owned by shared pointers and made by Create… and Load… functions.
class Object : public std::enable_shared_from_this<Object> {
public:
    Object() = default;

    /// Script fields stay with the original.
    Object(const Object&) : enable_shared_from_this() {}
    Object& operator=(const Object&) { return *this; }

    virtual ~Object();

    /// The object's address in hexadecimal, unless a class has something better to say.
    virtual String ToString() const;

    /// The object's own shared pointer, as its own class or a base of it. Throws when no shared pointer owns it, as in
    /// constructors and destructors.
    template <class T = Object>
    std::shared_ptr<T> Self() {
        return std::static_pointer_cast<T>(shared_from_this());
    }

    /// The object as a T, or null when it is not one.
    template <class T>
    std::shared_ptr<T> As() {
        return std::dynamic_pointer_cast<T>(shared_from_this());
    }

    /// Keeps the object alive until the next World::Update or World::Render.
    void Retain();

    /// Belongs to the scripting layer; see ScriptFields.h.
    std::shared_ptr<void> scriptFields;
};

/// Null-safe form of Object::As.
template <class T, class From>
std::shared_ptr<T> Cast(const std::shared_ptr<From>& object) {
    return std::dynamic_pointer_cast<T>(object);
}

/// Lets go of everything that Object::Retain holds.
void ReleaseRetained();

/// A text where an object is expected, such as the extra object of an event.
class StringObject : public Object {
public:
    explicit StringObject(WString text) : text(std::move(text)) {}
    String ToString() const override { return text; }

    WString text;
};

} // namespace BrelkEngine
