find_package(PkgConfig REQUIRED)

# Headers that set-up has unpacked from other Debian suites.
if(EXISTS ${PROJECT_SOURCE_DIR}/.deps/usr/include)
    include_directories(SYSTEM ${PROJECT_SOURCE_DIR}/.deps/usr/include)
endif()

pkg_check_modules(BaseLibraries REQUIRED IMPORTED_TARGET libcurl libzip liblzma)
pkg_check_modules(ImageLibraries REQUIRED IMPORTED_TARGET freetype2)
pkg_check_modules(PluginLibraries REQUIRED IMPORTED_TARGET libpng libjpeg)
pkg_check_modules(DesktopLibraries REQUIRED IMPORTED_TARGET gtk+-x11-3.0 gio-unix-2.0 x11 xext xi xrandr)
pkg_check_modules(EngineLibraries REQUIRED IMPORTED_TARGET vulkan bullet box2d openal libenet)
pkg_check_modules(HubLibraries REQUIRED IMPORTED_TARGET libsecret-1 libcurl)
pkg_check_modules(EditorLibraries REQUIRED IMPORTED_TARGET pugixml)
pkg_check_modules(ServiceLibraries REQUIRED IMPORTED_TARGET cpp-httplib libcrypto)
set(BRELK_RECAST_LIBRARIES Recast Detour DetourCrowd DetourTileCache DebugUtils)

# With the C++ build of Lua and these settings, Lua errors run destructors and C++ exceptions keep their message.
pkg_check_modules(Lua REQUIRED IMPORTED_TARGET lua5.1-c++)
set_property(TARGET PkgConfig::Lua APPEND PROPERTY INTERFACE_COMPILE_DEFINITIONS
    SOL_USING_CXX_LUA=0 SOL_EXCEPTIONS_CATCH_ALL=0 SOL_ALL_SAFETIES_ON=1)

find_program(GLSLANG glslangValidator REQUIRED)
