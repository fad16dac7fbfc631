# Compiles a few files into every program; see Source/Classes/Files/BuiltinFiles.h.

set(builtInFolder ${CMAKE_BINARY_DIR}/BuiltIn)

find_file(BRELK_DEFAULT_FONT LiberationSans-Regular.ttf REQUIRED
    PATHS /usr/share/fonts PATH_SUFFIXES truetype/liberation truetype/liberation2 liberation liberation-sans)

add_executable(BrdfTable Tools/BrdfTable/Main.cpp)
target_compile_options(BrdfTable PRIVATE -O2 -fno-sanitize=all)
set_target_properties(BrdfTable PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${builtInFolder})
add_custom_command(OUTPUT ${builtInFolder}/lut_ggx.dds ${builtInFolder}/lut_ggx.dds.meta
    COMMAND BrdfTable ${builtInFolder}/lut_ggx.dds DEPENDS BrdfTable VERBATIM)

set(builtInData "")
set(builtInTable "")
set(builtInSources "")

macro(brelk_built_in path source)
    string(MAKE_C_IDENTIFIER "BuiltIn_${path}" symbol)
    string(APPEND builtInData
        "asm(R\"(.pushsection .rodata\n${symbol}: .incbin \"${source}\"\n${symbol}_end:\n.popsection)\");\n"
        "extern \"C\" [[gnu::visibility(\"hidden\")]] const char ${symbol}[], ${symbol}_end[];\n")
    string(APPEND builtInTable "        {\"${path}\", {${symbol}, ${symbol}_end}},\n")
    list(APPEND builtInSources ${source})
endmacro()

brelk_built_in(Fonts/arial.ttf ${BRELK_DEFAULT_FONT})
brelk_built_in(Materials/BRDF/lut_ggx.dds ${builtInFolder}/lut_ggx.dds)
brelk_built_in(Materials/BRDF/lut_ggx.dds.meta ${builtInFolder}/lut_ggx.dds.meta)
foreach(logo openxr openal brelkengine newtondynamics vulkan)
    brelk_built_in(Materials/Logos/${logo}.svg ${PROJECT_SOURCE_DIR}/Source/Classes/Files/Logos/${logo}.svg)
endforeach()

file(CONFIGURE OUTPUT ${builtInFolder}/CompiledInFiles.cpp @ONLY CONTENT [[
#include "Classes/Files/CompiledInFiles.h"

@builtInData@
std::span<const BrelkEngine::CompiledInFile> BrelkEngine::GetCompiledInFiles() {
    static const CompiledInFile files[] = {
@builtInTable@    };
    return files;
}
]])
set_source_files_properties(${builtInFolder}/CompiledInFiles.cpp PROPERTIES OBJECT_DEPENDS "${builtInSources}")

# The compiler cache does not see what the assembler includes.
add_library(BuiltInFiles OBJECT ${builtInFolder}/CompiledInFiles.cpp)
set_target_properties(BuiltInFiles PROPERTIES CXX_COMPILER_LAUNCHER "")
target_sources(BrelkBase PRIVATE $<TARGET_OBJECTS:BuiltInFiles>)
