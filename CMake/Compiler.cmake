set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -DNDEBUG")
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_ARCHIVE_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)

# The same code generation everywhere lets all targets share the precompiled headers, and plug-ins the SDK library.
add_compile_options(-Wall -Wextra -pthread -fPIC -fno-semantic-interposition -fno-math-errno)
# Clang would blame every caller of std::stable_sort for a deprecated call inside libstdc++ 12.
add_compile_options($<$<CXX_COMPILER_ID:Clang>:-Wno-deprecated-declarations>)
# GCC 12 takes the short text inside a temporary std::string for uninitialised.
add_compile_options($<$<CXX_COMPILER_ID:GNU>:-Wno-maybe-uninitialized>)
add_link_options(-pthread -Wl,--as-needed)
include_directories(${PROJECT_SOURCE_DIR}/Source ${PROJECT_SOURCE_DIR})

# Failing tests name files relative to the checkout, as their objects may come from another one through ccache.
add_compile_options(-fmacro-prefix-map=${PROJECT_SOURCE_DIR}/=)

set(BRELK_SANITIZE "" CACHE STRING "Sanitizers to build with, as for -fsanitize=")
if(BRELK_SANITIZE)
    add_compile_definitions(BRELK_SANITIZED)
    add_compile_options(-fsanitize=${BRELK_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
    add_link_options(-fsanitize=${BRELK_SANITIZE})
endif()

find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()

find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1
        CCACHE_DEPEND=1 CCACHE_PCH_EXTSUM=1
        CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
    add_compile_options($<$<CXX_COMPILER_ID:GNU>:-fpch-preprocess>)

    # CMake would also name the header itself, by an absolute path that ccache cannot make relative.
    if(CMAKE_CXX_COMPILER_ID STREQUAL Clang)
        set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -Xclang -include-pch -Xclang <PCH_FILE>)
    endif()
endif()
