# What a game compiles against. After building the target SDK,
#     cmake --install BUILD --component SDK --prefix FOLDER
# writes Include/ and Library/, with the package file in Library/CMake/.

add_library(BrelkLayers STATIC $<TARGET_OBJECTS:BrelkImagesInstaller> $<TARGET_OBJECTS:BrelkGUIInstaller>
    $<TARGET_OBJECTS:BrelkEngineInstaller>)

# In the order of linking.
set(sdkLibraries BrelkEngine BrelkGUI BrelkImages BrelkBase BrelkPluginSDK)
add_custom_target(SDK)
add_dependencies(SDK BrelkLayers ${sdkLibraries})

# Games have no precompiled header to help them, so the one that they include is compiled without.
file(CONFIGURE OUTPUT PublicHeader.cpp CONTENT "#include \"Brelk.h\"\n")
add_library(PublicHeader OBJECT ${CMAKE_BINARY_DIR}/PublicHeader.cpp)
target_link_libraries(PublicHeader PRIVATE BrelkEngine)
add_dependencies(SDK PublicHeader)

set(sdkSystemLibraries ${EngineLibraries_LDFLAGS} ${BRELK_RECAST_LIBRARIES} meshoptimizer ${Lua_LDFLAGS}
    ${DesktopLibraries_LDFLAGS} ${ImageLibraries_LDFLAGS} ${BaseLibraries_LDFLAGS} ${CMAKE_DL_LIBS} -pthread)
if(BRELK_SANITIZE)
    list(APPEND sdkSystemLibraries -fsanitize=${BRELK_SANITIZE})
    target_sources(BrelkLayers PRIVATE $<TARGET_OBJECTS:SanitizerDefaults>)
endif()
get_target_property(sdkDefinitions PkgConfig::Lua INTERFACE_COMPILE_DEFINITIONS)
configure_file(CMake/BrelkConfig.cmake.in BrelkConfig.cmake @ONLY)

set(CMAKE_INSTALL_DEFAULT_COMPONENT_NAME SDK)
install(TARGETS BrelkLayers ${sdkLibraries} ARCHIVE DESTINATION Library)
install(FILES ${CMAKE_BINARY_DIR}/BrelkConfig.cmake DESTINATION Library/CMake)
install(FILES Source/Brelk.h DESTINATION Include)
install(DIRECTORY Source/Classes Source/Platform PluginSDK DESTINATION Include FILES_MATCHING PATTERN *.h PATTERN *.inc)
if(EXISTS ${PROJECT_SOURCE_DIR}/.deps/usr/include/sol)
    install(DIRECTORY ${PROJECT_SOURCE_DIR}/.deps/usr/include/sol DESTINATION Include)
endif()
