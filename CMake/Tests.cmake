# Tests/<Layer>/<Area>/ becomes the program <Area>Tests, and Benchmarks/<Layer>/<Name>.cpp the program <Name>Benchmark.

enable_testing()
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
include(GoogleTest)

brelk_precompiled_header(TestHeaders <gtest/gtest.h> <gmock/gmock.h>)
target_link_libraries(TestHeaders PRIVATE GTest::gmock)

add_library(TestMain OBJECT Tests/Main.cpp)
target_link_libraries(TestMain PUBLIC GTest::gmock)
target_precompile_headers(TestMain REUSE_FROM TestHeaders)
file(CREATE_LINK ${PROJECT_SOURCE_DIR} ${CMAKE_BINARY_DIR}/Repository SYMBOLIC)

add_custom_target(Benchmarks)

# `below` is the layer whose fixtures this one sees as well.
function(brelk_layer_tests layer below)
    set(support ${layer}TestSupport)
    if(below)
        brelk_glob(fixtures Tests/${layer}/Support)
        set(below ${below}TestSupport)
    else()
        brelk_glob(fixtures Tests/Support Tests/${layer}/Support)
    endif()
    add_library(${support} STATIC ${fixtures} ${CMAKE_BINARY_DIR}/Empty.cpp)
    target_link_libraries(${support} PUBLIC Brelk${layer} ${below} GTest::gmock ${ARGN})
    target_precompile_headers(${support} REUSE_FROM TestHeaders)

    brelk_subfolders(areas Tests/${layer})
    list(REMOVE_ITEM areas Support)
    foreach(area IN LISTS areas)
        brelk_executable(${area}Tests Tests/${layer}/${area} ${support} TestMain)
        target_precompile_headers(${area}Tests REUSE_FROM TestHeaders)
        gtest_discover_tests(${area}Tests DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 300)
    endforeach()

    brelk_glob(benchmarks Benchmarks/${layer})
    foreach(source IN LISTS benchmarks)
        cmake_path(GET source STEM name)
        brelk_executable(${name}Benchmark Benchmarks/${layer}/${name}.cpp ${support} benchmark::benchmark_main)
        target_precompile_headers(${name}Benchmark REUSE_FROM TestHeaders)
        add_dependencies(Benchmarks ${name}Benchmark)
    endforeach()
endfunction()

brelk_layer_tests(Base "" PkgConfig::ServiceLibraries)
brelk_layer_tests(Images Base PkgConfig::PluginLibraries)
brelk_layer_tests(GUI Images)
brelk_layer_tests(Engine GUI PkgConfig::EngineLibraries)
brelk_layer_tests(Hub GUI)
add_dependencies(HubTestSupport LocalService)
brelk_layer_tests(Editor Engine)
