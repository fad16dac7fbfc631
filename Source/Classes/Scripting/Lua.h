#pragma once

#include "Classes/Core/String.h"
#include "Classes/Math/MathFwd.h"

#include <memory>
#include <string>
#include <string_view>

struct lua_State;

namespace BrelkEngine {

class Object;

/// Runs a ".lua" file; any other text is run as code. Errors are reported as Lua::SetErrorsFatal describes.
bool RunScript(const WString& path);

/// Runs every script in a folder and its sub-folders, in the order of their names.
void RunScripts(const WString& folder);

/// Runs a script file unless it has run before. Raises a runtime error when it cannot be run.
bool import(const String& path);

/// The process's one Lua state and its stack. Main thread only, except where noted. The state is created on first use.
namespace Lua {

/// Creates the state with all bindings. An existing state is closed first.
void Initialize();

/// Closes the state, which releases the objects that only scripts hold. Never call it from inside a script.
void Shutdown();

bool IsInitialized();
lua_State* GetState();

/// A script error prints one "Error: " line and, by default, ends the process with code 1. The editor turns that off.
void SetErrorsFatal(bool fatal);

bool ExecuteString(const std::string& code);

/// Check that the code compiles, without running it.
bool CompileString(const std::string& code);
bool CompileFile(const WString& path);

/// Calls the function below the arguments. On success they are replaced by the results. On failure they are replaced by
/// the error value, which is reported as a script error.
bool Call(int argumentCount, int resultCount, int errorHandler = 0);

int GC(int what, int data);
void CollectGarbage();

int GetStackSize();

/// Pops down to `size` values; raises a runtime error when there are fewer.
void SetStackSize(int size);

/// Pops, when it goes out of scope, what has been pushed since it was made.
class StackGuard {
public:
    StackGuard();
    ~StackGuard();
    StackGuard(const StackGuard&) = delete;
    StackGuard& operator=(const StackGuard&) = delete;

private:
    int size;
};

void Pop(int count = 1);
void Remove(int index);
void PushValue(int index);
void PushNil();
void NewTable();
void PushBool(bool value);
void PushNumber(double value);
void PushInteger(int value);
void PushString(std::string_view text);

/// Pushes the object as its most derived bound class, or nil.
void PushObject(const std::shared_ptr<Object>& object);

void PushVec2(const Vec2& value);
void PushVec3(const Vec3& value);
void PushVec4(const Vec4& value);
void PushMat3(const Mat3& value);
void PushMat4(const Mat4& value);
void PushAabb(const Aabb& value);

/// The getters push a value and return its Lua type; the setters pop one. GetTable and SetTable also pop the key. An
/// access that Lua refuses, such as writing a read-only property, raises a runtime error.
int GetGlobal(const std::string& name);
void SetGlobal(const std::string& name);
int GetField(const std::string& name, int index);
void SetField(const std::string& name, int index);
int GetTable(int index);
void SetTable(int index);

int GetType(int index = -1);

/// "nil", "boolean", "lightuserdata", "number", "string", "table", "function" or "userdata"; empty for anything else.
std::string GetTypeName(int index = -1);

bool IsNil(int index = -1);
bool IsBool(int index = -1);
bool IsTable(int index = -1);
bool IsFunction(int index = -1);
bool IsUserdata(int index = -1);

/// As in Lua, a numeric string is a number and a number is a string.
bool IsNumber(int index = -1);
bool IsString(int index = -1);

/// A value of another type gives false, zero or empty text.
bool ToBool(int index = -1);
double ToNumber(int index = -1);
float ToFloat(int index = -1);
std::string ToString(int index = -1);
Vec3 ToVec3(int index = -1);

/// Any value as text, with tables written out `depth` levels deep.
std::string ValueToString(int index, int depth, bool quote);

/// Hands text to `debuggee.print`, if a script has defined it.
void DebuggerPrint(const std::string& text);

/// Keeps text for the next FlushDebuggerPrints(). Any thread.
void QueueDebuggerPrint(const std::string& text);
void FlushDebuggerPrints();

} // namespace Lua
} // namespace BrelkEngine
