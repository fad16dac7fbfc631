#include "Classes/Core/Report.h"

#include "Classes/Core/CollectErrors.h"
#include "Classes/Core/ErrorBoxes.h"
#include "Classes/Core/Event.h"
#include "Classes/Core/GameEngine.h"
#include "Classes/Core/ScopedFlag.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <set>
#include <utility>

namespace BrelkEngine {

namespace {

/// It serves until it raises an error.
struct Writer {
    Core::LineWriter write;
    bool isWriting = false;
};

struct Reporting {
    std::atomic<bool> enabled = true;
    std::recursive_mutex mutex;
    std::vector<std::shared_ptr<Writer>> writers;
    std::set<WString> warnings;
    Core::PrintHook debuggerHook;
    Core::MessageBoxHandler messageBoxHandler;
    Core::PlaceFinder placeFinder;
};

/// The message of the RuntimeError being raised on this thread, which an unattended box need not print again.
thread_local const WString* reportedMessage = nullptr;

thread_local bool errorBoxesMuted = false;

/// Where this thread's error lines go instead of being printed; or null.
thread_local std::vector<WString>* collectedErrors = nullptr;

bool Collect(const WString& line) {
    constexpr std::u16string_view PREFIX = u"Error: ";
    if (!collectedErrors || !line.starts_with(PREFIX)) return false;
    collectedErrors->push_back(line.Mid(PREFIX.size()));
    return true;
}

/// A writer does not get the lines that it causes itself, such as an error of its own. After an error, which is
/// returned, it gets no more.
std::exception_ptr CallWriters(Reporting& reporting, const WString& line) {
    std::exception_ptr error;
    for (const auto& writer : std::vector(reporting.writers)) {
        if (writer->isWriting) continue;
        const ScopedFlag guard(writer->isWriting);
        try {
            writer->write(line);
        } catch (const std::exception&) {
            error = std::current_exception();
            std::erase(reporting.writers, writer);
        }
    }
    return error;
}

void WriteLine(const String& line, const WString& wideLine, bool immediate) {
    auto& reporting = Core::Global<Reporting>();
    std::scoped_lock lock(reporting.mutex);
    const std::exception_ptr error = CallWriters(reporting, wideLine);
    const String output = line + '\n';
    std::fwrite(output.data(), 1, output.size(), stdout);
    std::fflush(stdout);
    if (reporting.debuggerHook) reporting.debuggerHook(line, immediate && Core::IsMainThread());
    if (error) std::rethrow_exception(error);
}

/// A listener's own prints, and its errors, would call it again without end.
void EmitPrintEvent(const WString& line) {
    if (!Core::IsDeliveringPrint()) EmitEvent(EVENT_PRINT, nullptr, 0, 0, 0, 0, 0, nullptr, line);
}

/// Adds the place to an error's message. Only a box needs it, since the line that ends the program has it anyway.
WString AddPlace(const WString& message) {
    auto& reporting = Core::Global<Reporting>();
    std::unique_lock lock(reporting.mutex);
    const auto finder = reporting.placeFinder;
    lock.unlock();
    const String place = finder ? finder(message) : String();
    return place.empty() ? message : message + " (" + place + ")";
}

Core::MessageAnswer ShowMessageBox(const Core::MessageBox& box) {
    auto& reporting = Core::Global<Reporting>();
    std::unique_lock lock(reporting.mutex);
    const auto handler = reporting.messageBoxHandler;
    lock.unlock();
    return handler ? handler(box) : Core::AnswerUnattended(box);
}

} // namespace

void Print(const std::string& text, bool immediate) {
    const WString wideText(text);
    if (Collect(wideText)) return;
    EmitPrintEvent(wideText);
    if (Core::Global<Reporting>().enabled) WriteLine(text, wideText, immediate);
}

void Print(const WString& text, bool) {
    if (!Core::Global<Reporting>().enabled || Collect(text)) return;
    EmitPrintEvent(text);
    WriteLine(text, text, false);
}

void Print(const char* text) {
    Print(String(text));
}

void Print(const std::shared_ptr<StringObject>& text) {
    if (text) Print(text->text);
}

void SetPrintEnabled(bool enabled) {
    Core::Global<Reporting>().enabled = enabled;
}

void Warn(const WString& text) {
    auto& reporting = Core::Global<Reporting>();
    std::unique_lock lock(reporting.mutex);
    if (!reporting.warnings.insert(text).second) return;
    lock.unlock();
    Print(text);
}

void ClearWarnings() {
    auto& reporting = Core::Global<Reporting>();
    std::scoped_lock lock(reporting.mutex);
    reporting.warnings.clear();
}

void RuntimeError(const WString& message) {
    Print(message);
    if (!errorBoxesMuted) {
        struct Scope {
            const WString* outer;
            ~Scope() { reportedMessage = outer; }
        };
        const WString text = AddPlace(message);
        const Scope scope{std::exchange(reportedMessage, &text)};
        Notify(text, "Runtime Error", true);
    }
    throw ReportedError(message.ToUtf8());
}

void Notify(const WString& text, const WString& title, bool critical) {
    ShowMessageBox({text, title, critical, Core::MessageButtons::Ok});
}

bool Confirm(const WString& text, const WString& title, bool critical) {
    return ShowMessageBox({text, title, critical, Core::MessageButtons::OkCancel}) == Core::MessageAnswer::Yes;
}

bool ConfirmLoss(const WString& text, const WString& title, bool critical) {
    const Core::MessageBox box{text, title, critical, Core::MessageButtons::OkCancel, Core::MessageAnswer::Cancel};
    return ShowMessageBox(box) == Core::MessageAnswer::Yes;
}

int ConfirmOrCancel(const WString& text, const WString& title, bool critical) {
    return static_cast<int>(ShowMessageBox({text, title, critical, Core::MessageButtons::YesNoCancel}));
}

namespace Core {

void AddLineWriter(LineWriter writer) {
    auto& reporting = Global<Reporting>();
    std::scoped_lock lock(reporting.mutex);
    reporting.writers.push_back(std::make_shared<Writer>(Writer{std::move(writer)}));
}

MessageBoxHandler SetMessageBoxHandler(MessageBoxHandler handler) {
    auto& reporting = Global<Reporting>();
    std::scoped_lock lock(reporting.mutex);
    return std::exchange(reporting.messageBoxHandler, std::move(handler));
}

MessageAnswer AnswerUnattended(const MessageBox& box) {
    if (!reportedMessage || *reportedMessage != box.text) Print(box.text);
    return MessageAnswer::Cancel;
}

bool IsUnattended() {
    return String(std::getenv("BRELK_UNATTENDED")) == "1";
}

PrintHook SetDebuggerPrintHook(PrintHook hook) {
    auto& reporting = Global<Reporting>();
    std::scoped_lock lock(reporting.mutex);
    return std::exchange(reporting.debuggerHook, std::move(hook));
}

void SetPlaceFinder(PlaceFinder finder) {
    auto& reporting = Global<Reporting>();
    std::scoped_lock lock(reporting.mutex);
    reporting.placeFinder = std::move(finder);
}

ErrorBoxMute::ErrorBoxMute(bool muted) : outer(std::exchange(errorBoxesMuted, errorBoxesMuted || muted)) {}

ErrorBoxMute::~ErrorBoxMute() {
    errorBoxesMuted = outer;
}

std::vector<WString> CollectErrors(const std::function<void()>& work) {
    struct Scope {
        std::vector<WString>* outer;
        ~Scope() { collectedErrors = outer; }
    };
    std::vector<WString> errors;
    const Scope scope{std::exchange(collectedErrors, &errors)};
    work();
    return errors;
}

void ReportExceptions(const std::function<void()>& work) {
    try {
        work();
    } catch (const ReportedError&) {
        // RuntimeError has printed it.
    } catch (const std::exception& error) {
        Print(String("Error: ") + error.what());
    }
}

} // namespace Core

} // namespace BrelkEngine
