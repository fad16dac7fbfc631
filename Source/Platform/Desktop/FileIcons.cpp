#include "Platform/Desktop/FileIcons.h"

#include <gtk/gtk.h>
#include <memory>

namespace BrelkEngine::Desktop {

namespace {

constexpr int RGBA_BYTES = 4;

template <class T>
auto Own(T* object) {
    return std::unique_ptr<T, decltype(&g_object_unref)>(object, g_object_unref);
}

GtkIconTheme* GetTheme() {
    if (gdk_screen_get_default()) return gtk_icon_theme_get_default();
    static GtkIconTheme* const fallback = [] {
        GtkIconTheme* theme = gtk_icon_theme_new();
        gtk_icon_theme_set_custom_theme(theme, "Adwaita");
        return theme;
    }();
    return fallback;
}

} // namespace

std::optional<IconImage> LoadFileIcon(const std::string& path, int size) {
    const auto file = Own(g_file_new_for_path(path.c_str()));
    const auto info =
        Own(g_file_query_info(file.get(), G_FILE_ATTRIBUTE_STANDARD_ICON, G_FILE_QUERY_INFO_NONE, nullptr, nullptr));
    GIcon* name = info ? g_file_info_get_icon(info.get()) : nullptr;
    if (!name) return std::nullopt;

    const auto icon = Own(gtk_icon_theme_lookup_by_gicon(GetTheme(), name, size, GTK_ICON_LOOKUP_FORCE_SIZE));
    const auto loaded = Own(icon ? gtk_icon_info_load_icon(icon.get(), nullptr) : nullptr);
    if (!loaded) return std::nullopt;

    const auto picture = Own(gdk_pixbuf_add_alpha(loaded.get(), false, 0, 0, 0));
    IconImage image{gdk_pixbuf_get_width(picture.get()), gdk_pixbuf_get_height(picture.get()), {}};
    for (int y = 0; y < image.height; ++y) {
        const uint8_t* row = gdk_pixbuf_read_pixels(picture.get()) + y * gdk_pixbuf_get_rowstride(picture.get());
        image.rgba.insert(image.rgba.end(), row, row + image.width * RGBA_BYTES);
    }
    return image;
}

} // namespace BrelkEngine::Desktop
