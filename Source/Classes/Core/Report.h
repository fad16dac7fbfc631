#pragma once

#include "Classes/Core/Object.h"

#include <functional>
#include <stdexcept>

namespace BrelkEngine {

/// Writes a line to standard output, the line writers and the script debugger, and emits EVENT_PRINT, except from a
/// listener of that event. Any thread.
/// Without `immediate`, the debugger gets the line later, from the main loop.
void Print(const std::string& text, bool immediate = true);
void Print(const WString& text, bool immediate = true);
void Print(const char* text);
void Print(const std::shared_ptr<StringObject>& text);

template <PrintableNumber Number>
void Print(Number number) {
    Print(String(number));
}

template <std::same_as<bool> Bool>
void Print(Bool value) {
    Print(value ? "true" : "false");
}

void SetPrintEnabled(bool enabled);

/// Prints the text unless it was printed by Warn since the last ClearWarnings.
void Warn(const WString& text);
void ClearWarnings();

/// What RuntimeError throws. The user has already been told.
struct ReportedError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

/// Reports misuse of the interface: prints the message, shows it in a message box and throws ReportedError.
[[noreturn]] void RuntimeError(const WString& message);

/// Raises a RuntimeError unless the condition, which may be a pointer, holds.
template <class Condition, class Message = const char*>
void Assert(const Condition& condition, const Message& message = "Assert failed.") {
    if (!condition) RuntimeError(message);
}

/// Modal message boxes. Unattended, they print their text and answer "cancel".
void Notify(const WString& text, const WString& title = "Notify", bool critical = false);
bool Confirm(const WString& text, const WString& title = "Confirm", bool critical = false);

/// Confirm() for what would take somebody's work. The Enter key answers "no", as it may have been meant for the window
/// behind the box.
bool ConfirmLoss(const WString& text, const WString& title, bool critical = false);

/// 1 for Yes, -1 for No, 0 for Cancel.
int ConfirmOrCancel(const WString& text, const WString& title = "Confirm", bool critical = false);

namespace Core {

enum class MessageButtons { Ok, OkCancel, YesNoCancel };
enum class MessageAnswer { No = -1, Cancel = 0, Yes = 1 };

struct MessageBox {
    WString text;
    WString title;
    bool critical;
    MessageButtons buttons;
    MessageAnswer enterKey = MessageAnswer::Yes;
};

/// Shows a message box and waits for the answer; OK counts as Yes. Called on whichever thread raised it.
using MessageBoxHandler = std::function<MessageAnswer(const MessageBox&)>;

/// The GUI layer installs the real boxes and tests their own answers. Returns the handler that was replaced.
MessageBoxHandler SetMessageBoxHandler(MessageBoxHandler handler);

/// What happens without a handler, and what a handler does when nobody can answer: prints the text and cancels.
MessageAnswer AnswerUnattended(const MessageBox& box);

/// True when BRELK_UNATTENDED=1 asks for dialogs that never block.
bool IsUnattended();

/// Receives every printed line from now on, on the printing thread, with the print lock held.
using LineWriter = std::function<void(const WString& line)>;
void AddLineWriter(LineWriter writer);

/// Does so for the script debugger. `immediate` is only ever true on the
/// main thread.
using PrintHook = std::function<void(const String& line, bool immediate)>;

/// The scripting layer installs the debugger's hook. Returns the hook that was replaced.
PrintHook SetDebuggerPrintHook(PrintHook hook);

/// Runs work that has no caller to throw to, and prints an escaping exception as an error.
void ReportExceptions(const std::function<void()>& work);

} // namespace Core

} // namespace BrelkEngine
