# How folders become targets. Sources are globbed, so adding a file touches no list.

add_custom_target(Programs)
file(CONFIGURE OUTPUT Empty.cpp CONTENT "")

# Precompiled headers hold third-party headers only, so they are never out of date.
set(BRELK_COMMON_HEADERS <algorithm> <array> <atomic> <chrono> <cmath> <condition_variable> <cstring> <deque>
    <filesystem> <functional> <map> <memory> <mutex> <optional> <set> <span> <string> <thread> <unordered_map>
    <unordered_set> <variant> <vector> <nlohmann/json.hpp>)

function(brelk_precompiled_header name)
    add_library(${name} OBJECT ${CMAKE_BINARY_DIR}/Empty.cpp)
    target_precompile_headers(${name} PRIVATE ${BRELK_COMMON_HEADERS} ${ARGN})

    # Clang's precompiled header names the checkout that it was made in, so it must stay out of ccache. The .sum file
    # stands in for it in ccache's keys, which lets checkouts share the objects that use it.
    if(CMAKE_CXX_COMPILER_ID STREQUAL Clang)
        set_property(TARGET ${name} PROPERTY CXX_COMPILER_LAUNCHER "")
        file(CONFIGURE OUTPUT CMakeFiles/${name}.dir/cmake_pch.hxx.pch.sum CONTENT "${BRELK_COMMON_HEADERS};${ARGN}")
    endif()
endfunction()

brelk_precompiled_header(CommonHeaders)

# Collects the .cpp files under the given folders. A path may also name a single file.
function(brelk_glob result)
    list(TRANSFORM ARGN APPEND "/*.cpp" REGEX "^[^.]*$" OUTPUT_VARIABLE patterns)
    list(TRANSFORM patterns PREPEND "${PROJECT_SOURCE_DIR}/")
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${patterns})
    set(${result} ${sources} PARENT_SCOPE)
endfunction()

# The names of the folders directly under `parent` that hold sources.
function(brelk_subfolders result parent)
    file(GLOB_RECURSE names CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR}/${parent}
        ${PROJECT_SOURCE_DIR}/${parent}/*.cpp)
    list(FILTER names INCLUDE REGEX "/")
    list(TRANSFORM names REPLACE "/.*" "")
    list(REMOVE_DUPLICATES names)
    set(${result} ${names} PARENT_SCOPE)
endfunction()

# A static library. INSTALLER X names Source/Classes/XLayer.cpp, which plugs the layer into those below it before main.
# Nothing refers to that file, so it is linked into every program as a loose object.
function(brelk_library name)
    cmake_parse_arguments(arg "" "INSTALLER" "FOLDERS;PUBLIC;PRIVATE" ${ARGN})
    brelk_glob(sources ${arg_FOLDERS})
    list(FILTER sources EXCLUDE REGEX "/Main\\.cpp$")
    add_library(${name} STATIC ${sources} ${CMAKE_BINARY_DIR}/Empty.cpp)
    target_link_libraries(${name} PUBLIC ${arg_PUBLIC} PRIVATE ${arg_PRIVATE})
    target_precompile_headers(${name} REUSE_FROM CommonHeaders)

    if(arg_INSTALLER)
        brelk_glob(installer Source/Classes/${arg_INSTALLER}Layer.cpp)
    endif()
    if(installer)
        add_library(${name}Installer OBJECT ${installer})
        target_precompile_headers(${name}Installer REUSE_FROM CommonHeaders)
        target_link_libraries(${name} INTERFACE $<TARGET_OBJECTS:${name}Installer>)
        add_dependencies(${name} ${name}Installer)
    endif()
endfunction()

if(BRELK_SANITIZE)
    add_library(SanitizerDefaults OBJECT Tools/Sanitizers/Defaults.cpp)
    target_compile_definitions(SanitizerDefaults PRIVATE SUPPRESSIONS_FOLDER="${PROJECT_SOURCE_DIR}/Tools/Sanitizers")
endif()

# An executable in bin/, with the data and plug-ins beside it.
function(brelk_executable name path)
    brelk_glob(sources ${path})
    if(NOT sources)
        return()
    endif()
    add_executable(${name} ${sources})
    target_link_libraries(${name} PRIVATE ${ARGN} $<TARGET_NAME_IF_EXISTS:SanitizerDefaults>)
    add_dependencies(${name} Data)
    if(NOT ARGV2 MATCHES "^(BrelkBase|BaseTestSupport)$")
        add_dependencies(${name} Plugins)
    endif()
endfunction()

function(brelk_program name path)
    brelk_executable(${name} ${path} ${ARGN})
    if(TARGET ${name})
        target_precompile_headers(${name} REUSE_FROM CommonHeaders)
        add_dependencies(Programs ${name})
    endif()
endfunction()

function(brelk_examples folder)
    brelk_subfolders(names ${folder})
    foreach(name IN LISTS names)
        if(EXISTS ${PROJECT_SOURCE_DIR}/${folder}/${name}/Main.cpp)
            brelk_program(${name}Example ${folder}/${name} ${ARGN})
        endif()
    endforeach()
endfunction()

add_custom_target(Plugins)

function(brelk_plugins folder)
    brelk_subfolders(names ${folder})
    foreach(name IN LISTS names)
        brelk_glob(sources ${folder}/${name})
        add_library(${name} MODULE ${sources})
        target_link_libraries(${name} PRIVATE ${ARGN})
        set_target_properties(${name} PROPERTIES PREFIX "" LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin/Plugins)
        add_dependencies(Plugins ${name})
    endforeach()
endfunction()
