# The folders whose code runs once a picture or less. All other code of the modules is compiled with -O3, wherever it
# lies: a file loses that only by moving into one of these.
set(ORV_SELDOM "/source/common/(control|dpb)/")

# Adds the module in modules/<name> as object library orv_<name>, with every .cpp below its folder. A file named *_sse2,
# *_ssse3 or *_sse4 gets that instruction set and no later one.
function(orv_add_module name)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/${name}/*.cpp)
    add_library(orv_${name} OBJECT ${sources})
    target_include_directories(orv_${name} PUBLIC ${PROJECT_SOURCE_DIR}/include ${ORV_HEADERS})
    target_compile_options(orv_${name} PRIVATE -fno-exceptions -fno-rtti -fvisibility=hidden
                                               -fvisibility-inlines-hidden)
    foreach(source IN LISTS sources)
        set(options "")
        if(NOT source MATCHES "${ORV_SELDOM}" AND NOT CMAKE_BUILD_TYPE STREQUAL "Debug")
            list(APPEND options -O3)
        endif()
        if(source MATCHES "_sse2\\.cpp$")
            list(APPEND options -msse2)
        elseif(source MATCHES "_ssse3\\.cpp$")
            list(APPEND options -mssse3)
        elseif(source MATCHES "_sse4\\.cpp$")
            list(APPEND options -msse4.1)
        endif()
        if(options)
            set_source_files_properties(${source} PROPERTIES COMPILE_OPTIONS "${options}")
        endif()
    endforeach()
endfunction()

# Adds the tests in the current folder as one program that links the insides of common, runtime and the named modules.
# A codec that is not named is missing from the registries, so a test may put its own in that place.
# With SHARDS its cases are dealt out to so many runs, side by side.
function(orv_add_test name)
    cmake_parse_arguments(arg "" "SHARDS" "MODULES" ${ARGN})
    file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
    add_executable(${name}_test ${sources})
    list(APPEND arg_MODULES common runtime)
    if(videounit IN_LIST arg_MODULES)
        list(APPEND arg_MODULES imagelib) # the frame calls its modules by name
    endif()
    list(REMOVE_DUPLICATES arg_MODULES)
    foreach(module IN LISTS arg_MODULES)
        target_link_libraries(${name}_test PRIVATE orv_${module})
    endforeach()
    target_link_libraries(${name}_test PRIVATE orv_test_support)
    if(NOT arg_SHARDS)
        add_test(NAME ${name} COMMAND ${name}_test)
        set_tests_properties(${name} PROPERTIES TIMEOUT 1800)
        return()
    endif()
    foreach(shard RANGE 1 ${arg_SHARDS})
        math(EXPR index "${shard} - 1")
        add_test(NAME ${name}_${shard} COMMAND ${name}_test)
        set_tests_properties(${name}_${shard} PROPERTIES TIMEOUT 1800
                             ENVIRONMENT "GTEST_TOTAL_SHARDS=${arg_SHARDS};GTEST_SHARD_INDEX=${index}")
    endforeach()
endfunction()
