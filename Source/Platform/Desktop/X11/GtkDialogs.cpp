#include "Platform/Desktop/SystemDialogs.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Surrogates.h"
#include "Platform/Desktop/X11/X11System.h"

#include <atomic>
#include <cmath>
#include <future>
#include <limits>

namespace BrelkEngine::Desktop {
namespace {

/// How long another thread waits for the main thread to take up its message box.
constexpr std::chrono::seconds MAIN_THREAD_PATIENCE{2};

/// How much of the screen's height the text of a message box may take.
constexpr double LARGEST_TEXT_SHARE = 0.6;

using Dialog = Handle<GtkWidget, gtk_widget_destroy>;

/// Null when nobody can answer a dialog.
X11System* AttendedDesktop() {
    return Core::IsUnattended() ? nullptr : dynamic_cast<X11System*>(GetWindowSystem());
}

std::string Valid(const std::string& text) {
    return Handle<char, g_free>(g_utf8_make_valid(text.data(), gssize(text.size()))).get();
}

/// "png" gives "*.[pP][nN][gG]".
std::string PatternOf(const std::string& extension) {
    if (extension == "*") return extension;
    std::string pattern = "*.";
    for (const char c : extension)
        pattern += g_ascii_isalpha(c) ? std::string{'[', g_ascii_tolower(c), g_ascii_toupper(c), ']'} : std::string{c};
    return pattern;
}

std::vector<GtkFileFilter*> AddFilters(GtkFileChooser* chooser, const FileRequest& request) {
    std::vector<GtkFileFilter*> added;
    for (const FileFilter& group : request.filters) {
        GtkFileFilter* filter = added.emplace_back(gtk_file_filter_new());
        gtk_file_filter_set_name(filter, Valid(group.description).c_str());
        for (const auto& extension : group.extensions)
            gtk_file_filter_add_pattern(filter, PatternOf(extension).c_str());
        gtk_file_chooser_add_filter(chooser, filter);
    }
    if (size_t(request.filterIndex) < added.size()) gtk_file_chooser_set_filter(chooser, added[request.filterIndex]);
    return added;
}

void ProposePath(GtkFileChooser* chooser, const FileRequest& request) {
    const Handle<char, g_free> folder(
        g_canonicalize_filename(request.folder.empty() ? "." : request.folder.c_str(), nullptr));

    // Without a folder, the dialog lists recent files and selects nothing.
    Handle<char, g_free> nearest(g_strdup(folder.get()));
    while (!g_file_test(nearest.get(), G_FILE_TEST_IS_DIR)) nearest.reset(g_path_get_dirname(nearest.get()));
    gtk_file_chooser_set_current_folder(chooser, nearest.get());
    if (request.name.empty()) return;

    const std::string path = folder.get() + ("/" + request.name);
    if (request.kind == FileRequest::Save)
        gtk_file_chooser_set_current_name(chooser, Valid(request.name).c_str());
    else if (g_file_test(path.c_str(), G_FILE_TEST_EXISTS))
        gtk_file_chooser_set_filename(chooser, path.c_str());
}

/// Keeps the dialog open when the user confirms a typed name that does not exist. GTK would accept such a file, and
/// make such a folder before it says a word.
void RefuseMissingPath(GtkWidget* button, GtkFileChooser* chooser) {
    const Handle<char, g_free> path(gtk_file_chooser_get_filename(chooser));
    if (!path || g_file_test(path.get(), G_FILE_TEST_EXISTS)) return;
    g_signal_stop_emission_by_name(button, "clicked");
    gtk_widget_error_bell(button);
}

/// Ends a name at the folder that the user typed or had completed. Behind its slash, GTK proposes what the folder
/// holds, which the Enter key would make a part of the name.
gboolean EndAtTypedFolder(GtkEditable* name, const GdkEvent* event) {
    if (event->type != GDK_KEY_PRESS || (event->key.keyval != GDK_KEY_Return && event->key.keyval != GDK_KEY_KP_Enter))
        return false;
    int start = 0, end = 0;
    if (!gtk_editable_get_selection_bounds(name, &start, &end) || start == 0) return false;
    const std::string text = gtk_entry_get_text(GTK_ENTRY(name));
    const char* proposal = g_utf8_offset_to_pointer(text.c_str(), start);
    if (proposal[-1] == '/')
        gtk_editable_delete_text(name, start, end);
    else if (text.back() == '/')
        gtk_editable_delete_text(name, end - 1, end);
    return false;
}

/// The dialog makes its field for a name when the user begins to type one.
void WatchNameField(GtkWindow*, GtkWidget* focus) {
    if (!GTK_IS_ENTRY(focus)) return;
    g_signal_handlers_disconnect_by_func(focus, gpointer(EndAtTypedFolder), nullptr);
    g_signal_connect(focus, "event", G_CALLBACK(EndAtTypedFolder), nullptr);
}

/// In place of GTK's own question, to which the Enter key would answer "replace".
GtkFileChooserConfirmation ConfirmReplacing(GtkFileChooser* chooser) {
    const Handle<char, g_free> path(gtk_file_chooser_get_filename(chooser));
    const Handle<char, g_free> name(g_path_get_basename(path ? path.get() : ""));
    const bool isConfirmed = ConfirmLoss("\"" + WString(name.get()) + "\" already exists. Replace it?",
                                         gtk_window_get_title(GTK_WINDOW(chooser)), true);
    return isConfirmed ? GTK_FILE_CHOOSER_CONFIRMATION_ACCEPT_FILENAME : GTK_FILE_CHOOSER_CONFIRMATION_SELECT_AGAIN;
}

class GtkDialogs : public SystemDialogs {
public:
    std::optional<FileChoice> ChooseFile(const FileRequest& request) override {
        X11System* desktop = AttendedDesktop();
        if (!desktop) {
            Print(request.title);
            return std::nullopt;
        }

        constexpr struct {
            GtkFileChooserAction action;
            const char* button;
        } KINDS[] = {{GTK_FILE_CHOOSER_ACTION_OPEN, "_Open"},
                     {GTK_FILE_CHOOSER_ACTION_SAVE, "_Save"},
                     {GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER, "_Select"}};
        const Dialog dialog(gtk_file_chooser_dialog_new(Valid(request.title).c_str(), nullptr,
                                                        KINDS[request.kind].action, "_Cancel", GTK_RESPONSE_CANCEL,
                                                        nullptr));
        GtkFileChooser* chooser = GTK_FILE_CHOOSER(dialog.get());
        GtkWidget* button = gtk_button_new_with_mnemonic(KINDS[request.kind].button);
        if (request.kind != FileRequest::Save) // before the dialog itself answers the button
            g_signal_connect(button, "clicked", G_CALLBACK(RefuseMissingPath), chooser);
        if (request.kind == FileRequest::Folder)
            g_signal_connect(dialog.get(), "set-focus", G_CALLBACK(WatchNameField), nullptr);
        gtk_widget_set_can_default(button, true);
        gtk_widget_show(button);
        gtk_dialog_add_action_widget(GTK_DIALOG(dialog.get()), button, GTK_RESPONSE_ACCEPT);
        gtk_dialog_set_default_response(GTK_DIALOG(dialog.get()), GTK_RESPONSE_ACCEPT);
        gtk_file_chooser_set_do_overwrite_confirmation(chooser, true);
        g_signal_connect(dialog.get(), "confirm-overwrite", G_CALLBACK(ConfirmReplacing), nullptr);
        const auto filters = AddFilters(chooser, request);
        ProposePath(chooser, request);

        if (desktop->RunDialog(dialog.get()) != GTK_RESPONSE_ACCEPT) return std::nullopt;
        const Handle<char, g_free> path(gtk_file_chooser_get_filename(chooser));
        if (!path) return std::nullopt;
        const auto chosen = std::ranges::find(filters, gtk_file_chooser_get_filter(chooser));
        return FileChoice{path.get(), chosen == filters.end() ? -1 : int(chosen - filters.begin())};
    }

    std::optional<Rgb> ChooseColor(Rgb initial) override {
        constexpr auto TITLE = "Color";
        X11System* desktop = AttendedDesktop();
        if (!desktop) {
            Print(TITLE);
            return std::nullopt;
        }

        const Dialog dialog(gtk_color_chooser_dialog_new(TITLE, nullptr));
        GdkRGBA color{initial.r / 255.0, initial.g / 255.0, initial.b / 255.0, 1};
        g_object_set(dialog.get(), "use-alpha", false, "rgba", &color, "show-editor", true, nullptr);
        if (desktop->RunDialog(dialog.get()) != GTK_RESPONSE_OK) return std::nullopt;
        gtk_color_chooser_get_rgba(GTK_COLOR_CHOOSER(dialog.get()), &color);
        const auto byte = [](double channel) { return uint8_t(std::lround(channel * 255)); };
        return Rgb{byte(color.red), byte(color.green), byte(color.blue)};
    }
};

/// GTK lays out the whole text before it shows any, so a long one goes on in the log.
WString TakeShownStart(const WString& text) {
    constexpr int MOST_LETTERS = 5000;
    if (text.GetSize() <= MOST_LETTERS) return text;
    Print(text);
    return text.Left(MOST_LETTERS - IsLowSurrogate(text[MOST_LETTERS])) + u"\u2026";
}

/// Lets lines end within overlong words, such as data. Without that, the time that Pango takes for a word grows with
/// the square of its length.
WString BreakLongWords(const WString& text) {
    constexpr int LONGEST_WORD = 100;
    constexpr char16_t ZERO_WIDTH_SPACE = 0x200B;
    WString broken;
    int length = 0;
    for (const char16_t unit : text) {
        length = unit <= ' ' ? 0 : length + 1;
        if (length > LONGEST_WORD && !IsLowSurrogate(unit)) {
            broken += ZERO_WIDTH_SPACE;
            length = 1;
        }
        broken += unit;
    }
    return broken;
}

/// The height that a dialog has on every monitor.
int SmallestScreenHeight() {
    GdkDisplay* display = gdk_display_get_default();
    int height = std::numeric_limits<int>::max();
    for (int i = 0; i < gdk_display_get_n_monitors(display); ++i) {
        GdkRectangle area;
        gdk_monitor_get_workarea(gdk_display_get_monitor(display, i), &area);
        height = std::min(height, area.height);
    }
    return height;
}

/// Wraps overlong words and lets a long text scroll, so that the buttons stay on the screen.
void FitOnScreen(GtkMessageDialog* dialog) {
    GtkContainer* area = GTK_CONTAINER(gtk_message_dialog_get_message_area(dialog));
    const Handle<GList, g_list_free> parts(gtk_container_get_children(area));
    const Handle<GtkWidget, g_object_unref> label(GTK_WIDGET(g_object_ref(parts->data)));
    gtk_label_set_line_wrap_mode(GTK_LABEL(label.get()), PANGO_WRAP_WORD_CHAR);

    GtkWidget* view = gtk_scrolled_window_new(nullptr, nullptr);
    g_object_set(view, "hscrollbar-policy", GTK_POLICY_NEVER, "propagate-natural-width", true,
                 "propagate-natural-height", true, "max-content-height",
                 int(SmallestScreenHeight() * LARGEST_TEXT_SHARE), nullptr);
    gtk_container_remove(area, label.get());
    gtk_container_add(GTK_CONTAINER(view), label.get());
    gtk_container_add(area, view);
    gtk_widget_show_all(view);
}

Core::MessageAnswer ShowOnThisThread(const Core::MessageBox& box) {
    X11System* desktop = AttendedDesktop();
    if (!desktop) return Core::AnswerUnattended(box);

    const Dialog dialog(gtk_message_dialog_new(nullptr, GTK_DIALOG_MODAL,
                                               box.critical ? GTK_MESSAGE_WARNING : GTK_MESSAGE_OTHER, GTK_BUTTONS_NONE,
                                               "%s", Valid(BreakLongWords(TakeShownStart(box.text)).ToUtf8()).c_str()));
    FitOnScreen(GTK_MESSAGE_DIALOG(dialog.get()));
    GtkDialog* buttons = GTK_DIALOG(dialog.get());
    const bool threeWay = box.buttons == Core::MessageButtons::YesNoCancel;
    if (box.buttons != Core::MessageButtons::Ok) gtk_dialog_add_button(buttons, "_Cancel", GTK_RESPONSE_CANCEL);
    if (threeWay) gtk_dialog_add_button(buttons, "_No", GTK_RESPONSE_NO);
    gtk_dialog_add_button(buttons, threeWay ? "_Yes" : "_OK", GTK_RESPONSE_YES);
    gtk_dialog_set_default_response(buttons,
                                    box.enterKey == Core::MessageAnswer::Yes ? GTK_RESPONSE_YES : GTK_RESPONSE_CANCEL);
    gtk_window_set_title(GTK_WINDOW(dialog.get()), Valid(box.title.ToUtf8()).c_str());
    gtk_window_set_keep_above(GTK_WINDOW(dialog.get()), true);

    using Answer = Core::MessageAnswer;
    const int response = desktop->RunDialog(dialog.get());
    return response == GTK_RESPONSE_YES ? Answer::Yes : response == GTK_RESPONSE_NO ? Answer::No : Answer::Cancel;
}

Core::MessageAnswer ShowOnMainThread(const Core::MessageBox& box) {
    struct Request {
        Core::MessageBox box;
        std::atomic<bool> claimed = false;
        std::promise<Core::MessageAnswer> answer = {};
    };
    const auto request = std::make_shared<Request>();
    request->box = box;
    auto answer = request->answer.get_future();
    const Ticker show(0, [request] {
        if (!request->claimed.exchange(true)) request->answer.set_value(ShowOnThisThread(request->box));
    });

    // The main thread may well be waiting for this one.
    const bool ignored =
        answer.wait_for(MAIN_THREAD_PATIENCE) == std::future_status::timeout && !request->claimed.exchange(true);
    return ignored ? Core::AnswerUnattended(box) : answer.get();
}

SystemDialogs* replacementDialogs = nullptr;

} // namespace

SystemDialogs& GetSystemDialogs() {
    return replacementDialogs ? *replacementDialogs : Core::Global<GtkDialogs>();
}

void SetSystemDialogs(SystemDialogs* replacement) {
    replacementDialogs = replacement;
}

Core::MessageAnswer ShowMessageBox(const Core::MessageBox& box) {
    if (Core::IsUnattended() || !g_getenv("DISPLAY")) return Core::AnswerUnattended(box);
    return Core::IsMainThread() ? ShowOnThisThread(box) : ShowOnMainThread(box);
}

} // namespace BrelkEngine::Desktop
