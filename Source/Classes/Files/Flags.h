#pragma once

namespace BrelkEngine {

/// Bits of the `flags` argument of every Load function. Loaders pass them on unchanged.
enum LoadFlags {
    LOAD_DEFAULT = 0,
    LOAD_UNMANAGED = 0x1, ///< Bypass the asset cache and the web cache.
    LOAD_QUIET = 0x4,     ///< Print neither progress nor failure.
    LOAD_SKIP_SCRIPTS = 0x20,
    LOAD_SKIP_START_CALL = 0x40,
    LOAD_SKIP_TEXTURES = 0x1000,
    LOAD_DUMP_INFO = 0x2000,
    LOAD_NO_OVERRIDE = 0x8000,
    LOAD_SKIP_PACKAGES = 0x20000,  ///< Leave the mounted packages out of the search.
    LOAD_REUSE_ENTITIES = 0x40000, ///< Internal to scenes: load into the existing entities, matched by UUID.
    LOAD_KEEP_PIXMAPS = 0x80000,   ///< A texture keeps the pixmaps that it was loaded from.
    LOAD_TO_EDIT = 0x100000,       ///< Internal to scenes: call no `Load`, and have saves leave out defaults.
};

/// Bits of the `flags` argument of every Save function.
enum SaveFlags {
    SAVE_DEFAULT = 0,
    SAVE_QUIET = 0x4,
    SAVE_BUILD_MIPMAPS = 0x200,
    SAVE_NORMAL_MAP = 0x400, ///< A hint for lossy texture encoders.
    SAVE_ASCII = 0x4000,     ///< Text only, without a binary side file.
    SAVE_SKIP_MESHES = 0x8000,
};

} // namespace BrelkEngine
