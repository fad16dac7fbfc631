#include "Pages.h"

namespace BrelkEngine::Service {

namespace {

constexpr const char* NO_COMMUNITY = "This service runs on your own machine, so it has no community. "
                                     "With a hosted service, this link leads to its pages.";

constexpr struct {
    const char *path, *title, *text;
} PAGES[] = {
    {"/community", "Forums", NO_COMMUNITY},
    {"/community/blogs", "Blogs", NO_COMMUNITY},
    {"/community/gallery", "Gallery", NO_COMMUNITY},
    {"/community/video", "Videos", NO_COMMUNITY},
    {"/community/profile", "Profile", "You are the one user of this service."},
    {"/community/register", "Create account",
     "The service made an account when it first started. Its name and password were shown in the terminal."},
    {"/community/lostpassword", "Lost password",
     "Close the launcher, delete <code>account.json</code> in the folder that the terminal names, and start again. "
     "A new password is shown there."},
    {"/learn", "Introduction", "Start with <code>README.md</code>; each area has a page under <code>Docs/</code>."},
    {"/learn/Entity", "Entities", "Worlds and entities are described in <code>Docs/Scene.md</code>."},
    {"/learn/EntityComponentSystem", "Entity Component System",
     "Entities get their behaviour from scripts. See <code>Docs/Scene.md</code> and <code>Docs/Scripting.md</code>."},
    {"/learn/Plugin", "Plugins", "Plug-ins add file formats. See <code>Docs/Plugins.md</code>."},
};

constexpr const char* LAYOUT = R"(<!doctype html>
<meta charset="utf-8">
<title>$TITLE - Brelk Engine</title>
<style>body { background: #1f1f1f; color: #ccc; font: 16px/1.5 sans-serif; max-width: 40em; margin: 4em auto; }</style>
<h1>$TITLE</h1>
<p>$TEXT</p>
)";

} // namespace

std::optional<String> FindPage(const String& path) {
    for (const auto& page : PAGES)
        if (path == page.path || path == String(page.path) + "/")
            return String(LAYOUT).Replace("$TITLE", page.title).Replace("$TEXT", page.text);
    return std::nullopt;
}

} // namespace BrelkEngine::Service
