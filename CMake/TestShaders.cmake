# Shaders that only tests use are compiled into TestShaders/, apart from the programs' data.

file(GLOB_RECURSE testShaders CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/Tests/*.frag)
set(testShaderOutputs "")
foreach(source IN LISTS testShaders)
    cmake_path(GET source FILENAME name)
    list(APPEND testShaderOutputs ${CMAKE_BINARY_DIR}/TestShaders/${name}.spv)
    brelk_compile_shader(${source} ${CMAKE_BINARY_DIR}/TestShaders/${name}.spv)
endforeach()
add_custom_target(TestShaders DEPENDS ${testShaderOutputs})
add_dependencies(Data TestShaders)
