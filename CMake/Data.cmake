# Puts Data/ beside the programs: shader stages are compiled to SPIR-V, everything else is copied.

set(BRELK_SHADER_SOURCES ${PROJECT_SOURCE_DIR}/Data/Shaders)
file(GLOB_RECURSE BRELK_SHADER_INCLUDES CONFIGURE_DEPENDS ${BRELK_SHADER_SOURCES}/*.glsl)
file(GLOB_RECURSE dataFiles CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR}/Data ${PROJECT_SOURCE_DIR}/Data/*)

function(brelk_compile_shader source output)
    add_custom_command(OUTPUT ${output} DEPENDS ${source} ${BRELK_SHADER_INCLUDES} VERBATIM
        COMMAND ${GLSLANG} --quiet --target-env vulkan1.3 -I${BRELK_SHADER_SOURCES}
                -I${BRELK_SHADER_SOURCES}/Include -o ${output} ${source})
endfunction()

set(dataOutputs "")
foreach(file IN LISTS dataFiles)
    set(source ${PROJECT_SOURCE_DIR}/Data/${file})
    set(output ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${file})
    if(file MATCHES "^Shaders/.*\\.(vert|frag|tesc|tese|geom|comp)$")
        list(APPEND dataOutputs ${output}.spv)
        brelk_compile_shader(${source} ${output}.spv)
    else()
        list(APPEND dataOutputs ${output})
        add_custom_command(OUTPUT ${output} DEPENDS ${source} VERBATIM
            COMMAND ${CMAKE_COMMAND} -E copy ${source} ${output})
    endif()
endforeach()

add_custom_target(Data ALL DEPENDS ${dataOutputs})
