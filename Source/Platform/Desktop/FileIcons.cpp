#include "Platform/Desktop/FileIcons.h"

#include "Platform/Desktop/Handle.h"

#include <gtk/gtk.h>
#include <mutex>

namespace BrelkEngine::Desktop {
namespace {

constexpr const char* STANDARD_THEME = "Adwaita";
constexpr const char* FALLBACK_ICON = "text-x-generic";

template <typename T>
using Reference = Handle<T, g_object_unref>;

std::mutex themeMutex;

/// The toolkit's own theme object belongs to the main thread, so this is a second one, used under the lock.
GtkIconTheme* GetTheme() {
    static GtkIconTheme* const theme = [] {
        GtkIconTheme* created = gtk_icon_theme_new();
        gtk_icon_theme_set_custom_theme(created, STANDARD_THEME);
        return created;
    }();
    return theme;
}

Reference<GIcon> ChooseIcon(const std::string& path) {
    if (path.starts_with('/')) {
        const Reference<GFile> file(g_file_new_for_path(path.c_str()));
        const Reference<GFileInfo> info(
            g_file_query_info(file.get(), G_FILE_ATTRIBUTE_STANDARD_ICON, G_FILE_QUERY_INFO_NONE, nullptr, nullptr));
        if (GIcon* icon = info ? g_file_info_get_icon(info.get()) : nullptr)
            return Reference<GIcon>(g_object_ref(icon));
    }
    const Handle<char, g_free> type(g_content_type_guess(path.c_str(), nullptr, 0, nullptr));
    return Reference<GIcon>(g_content_type_get_icon(type.get()));
}

Reference<GdkPixbuf> LoadThemePicture(GIcon* icon, int size) {
    const std::lock_guard lock(themeMutex);
    const Reference<GtkIconInfo> info(gtk_icon_theme_lookup_by_gicon(
        GetTheme(), icon, size, GtkIconLookupFlags(GTK_ICON_LOOKUP_FORCE_SIZE | GTK_ICON_LOOKUP_FORCE_REGULAR)));
    GdkPixbuf* picture = info ? gtk_icon_info_load_icon(info.get(), nullptr) : nullptr;
    if (!picture)
        picture = gtk_icon_theme_load_icon(GetTheme(), FALLBACK_ICON, size, GTK_ICON_LOOKUP_FORCE_SIZE, nullptr);
    const Reference<GdkPixbuf> loaded(picture);
    return Reference<GdkPixbuf>(loaded ? gdk_pixbuf_add_alpha(picture, FALSE, 0, 0, 0) : nullptr);
}

} // namespace

void UseDesktopIconTheme() {
    if (!gdk_display_get_default()) return;
    char* text = nullptr;
    g_object_get(gtk_settings_get_default(), "gtk-icon-theme-name", &text, nullptr);
    const Handle<char, g_free> name(text);
    const std::lock_guard lock(themeMutex);
    if (name) gtk_icon_theme_set_custom_theme(GetTheme(), name.get());
}

FileIcon LoadFileIcon(const std::string& path, int size) {
    const auto picture = size > 0 ? LoadThemePicture(ChooseIcon(path).get(), size) : nullptr;
    if (!picture) return {};

    FileIcon icon{gdk_pixbuf_get_width(picture.get()), gdk_pixbuf_get_height(picture.get()), {}};
    const uint8_t* row = gdk_pixbuf_read_pixels(picture.get());
    for (int y = 0; y < icon.height; ++y, row += gdk_pixbuf_get_rowstride(picture.get()))
        icon.rgba.insert(icon.rgba.end(), row, row + icon.width * 4);
    return icon;
}

} // namespace BrelkEngine::Desktop
