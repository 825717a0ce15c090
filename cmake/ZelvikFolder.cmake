# One folder is one library: all its .cpp files but the tests and programs. Its *_test.cpp files become one
# test program, <name>_test, which ctest runs case by case.
#
#   zelvik_folder(wiki USES core cloud TEST_USES testing)
#
# Files named main.cpp or *_main.cpp are programs of their own; the folder's CMakeLists.txt adds them.
include(GoogleTest)

function(zelvik_folder name)
    cmake_parse_arguments(FOLDER "" "" "USES;TEST_USES" ${ARGN})
    file(GLOB sources CONFIGURE_DEPENDS *.cpp ${CMAKE_CURRENT_SOURCE_DIR}/${ZELVIK_SYSTEM}/*.cpp)
    file(GLOB tests CONFIGURE_DEPENDS *_test.cpp)
    file(GLOB programs CONFIGURE_DEPENDS main.cpp *_main.cpp)
    if(tests OR programs)
        list(REMOVE_ITEM sources ${tests} ${programs})
    endif()

    if(sources)
        add_library(${name} STATIC ${sources})
        target_link_libraries(${name} PUBLIC zelvik_build ${FOLDER_USES})
    else()
        add_library(${name} INTERFACE)
        target_link_libraries(${name} INTERFACE zelvik_build ${FOLDER_USES})
    endif()

    if(tests AND BUILD_TESTING)
        add_executable(${name}_test ${tests})
        target_link_libraries(${name}_test PRIVATE ${name} ${FOLDER_TEST_USES} GTest::gmock GTest::gtest_main)
        gtest_discover_tests(${name}_test TEST_PREFIX "${name}." DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 60)
    endif()
endfunction()
