# Declares the current folder as a static library, built from all its .cpp files except tests and programs.
#
#   zelvik_folder(wiki USES core cloud PkgConfig::RE2 TEST_USES testing)
#
# The *_test.cpp files become one test program, <name>_test, which ctest runs case by case. Files named main.cpp or
# *_main.cpp are separate programs; the folder's CMakeLists.txt adds them.
#
# USES lists the folders and external libraries that the code uses. TEST_USES lists what only *_test.cpp, test_* and
# *_main.cpp files need in addition. The build fails if a file includes a header from a folder that is not listed, or
# if USES forms a cycle. base, platform and net need not be listed if a listed folder already depends on them.
include(GoogleTest)

# Links a test program. Test code is not optimised: it compiles in about half the time.
function(zelvik_test_program name)
    target_link_libraries(${name} PRIVATE ${ARGN})
    target_compile_options(${name} PRIVATE -O0)
endfunction()

set(ZELVIK_FOLDER_TABLE ${CMAKE_BINARY_DIR}/folders.cmake) # written by zelvik_finish_folders()

function(zelvik_folder name)
    cmake_parse_arguments(FOLDER "" "" "USES;TEST_USES" ${ARGN})
    file(GLOB sources CONFIGURE_DEPENDS *.cpp ${ZELVIK_SYSTEM}/*.cpp)
    file(GLOB headers CONFIGURE_DEPENDS *.h ${ZELVIK_SYSTEM}/*.h)
    set(files ${sources} ${headers})
    set(tests ${sources})
    list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
    list(FILTER sources EXCLUDE REGEX "(_test|[/_]main)\\.cpp$")

    if(sources)
        add_library(${name} STATIC ${sources})
        target_link_libraries(${name} PUBLIC zelvik_build ${FOLDER_USES})
    else()
        add_library(${name} INTERFACE)
        target_link_libraries(${name} INTERFACE zelvik_build ${FOLDER_USES})
    endif()

    if(tests AND BUILD_TESTING)
        add_executable(${name}_test ${tests})
        zelvik_test_program(${name}_test ${name} ${FOLDER_TEST_USES} test_main)
        gtest_discover_tests(${name}_test TEST_PREFIX "${name}." DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
            PROPERTIES TIMEOUT 300)
    endif()

    set_property(GLOBAL APPEND PROPERTY ZELVIK_FOLDERS ${name})
    set_target_properties(${name} PROPERTIES ZELVIK_USES "${FOLDER_USES}" ZELVIK_TEST_USES "${FOLDER_TEST_USES}")
    _zelvik_add_include_check(${name} "${files}")
endfunction()

# Runs CheckIncludes.cmake before the library is built, whenever one of its files has changed.
function(_zelvik_add_include_check name files)
    set(script ${CMAKE_CURRENT_FUNCTION_LIST_DIR}/CheckIncludes.cmake)
    set(stamp ${CMAKE_CURRENT_BINARY_DIR}/${name}_includes.stamp)
    get_directory_property(roots INCLUDE_DIRECTORIES)
    list(APPEND roots ${CMAKE_SOURCE_DIR})
    add_custom_command(OUTPUT ${stamp}
        COMMAND ${CMAKE_COMMAND} -DFOLDER=${name} "-DFILES=${files}" "-DROOTS=${roots}" -DTABLE=${ZELVIK_FOLDER_TABLE}
            -P ${script}
        COMMAND ${CMAKE_COMMAND} -E touch ${stamp}
        DEPENDS ${files} ${script} ${ZELVIK_FOLDER_TABLE}
        COMMENT "Checking the includes of ${name}"
        VERBATIM)
    add_custom_target(${name}_includes DEPENDS ${stamp})
    add_dependencies(${name} ${name}_includes)
endfunction()

# Sets `result` to the folders that `name` depends on, directly or not, and to `name` itself. `path` holds the folders
# that are being visited, to detect a cycle.
function(_zelvik_reachable_folders result name path)
    list(FIND path ${name} start)
    if(start GREATER_EQUAL 0)
        list(SUBLIST path ${start} -1 cycle)
        list(JOIN cycle " -> " cycle)
        message(FATAL_ERROR "USES forms a cycle: ${cycle} -> ${name}")
    endif()

    get_property(reachable TARGET ${name} PROPERTY ZELVIK_REACHABLE)
    if(NOT reachable)
        get_property(folders GLOBAL PROPERTY ZELVIK_FOLDERS)
        get_property(uses TARGET ${name} PROPERTY ZELVIK_USES)
        set(reachable ${name})
        list(APPEND path ${name})
        foreach(used IN LISTS uses)
            if(used IN_LIST folders)
                _zelvik_reachable_folders(below ${used} "${path}")
                list(APPEND reachable ${below})
            endif()
        endforeach()
        list(REMOVE_DUPLICATES reachable)
        set_property(TARGET ${name} PROPERTY ZELVIK_REACHABLE ${reachable})
    endif()
    set(${result} ${reachable} PARENT_SCOPE)
endfunction()

# Sets `result` to the folders that code may include if it declares the remaining arguments.
function(_zelvik_allowed_folders result)
    get_property(folders GLOBAL PROPERTY ZELVIK_FOLDERS)
    set(allowed)
    foreach(declared IN LISTS ARGN)
        if(declared IN_LIST folders)
            _zelvik_reachable_folders(general ${declared} "")
            list(FILTER general INCLUDE REGEX "^(base|platform|net)$")
            list(APPEND allowed ${declared} ${general})
        endif()
    endforeach()
    list(REMOVE_DUPLICATES allowed)
    set(${result} ${allowed} PARENT_SCOPE)
endfunction()

# Call once, after all folders are declared. Rejects cycles and writes the table that CheckIncludes.cmake reads.
function(zelvik_finish_folders)
    get_property(folders GLOBAL PROPERTY ZELVIK_FOLDERS)
    set(table)
    foreach(name IN LISTS folders)
        get_property(directory TARGET ${name} PROPERTY SOURCE_DIR)
        get_property(uses TARGET ${name} PROPERTY ZELVIK_USES)
        get_property(test_uses TARGET ${name} PROPERTY ZELVIK_TEST_USES)
        _zelvik_allowed_folders(allowed ${name} ${uses})
        _zelvik_allowed_folders(allowed_in_tests ${name} ${uses} ${test_uses})
        string(MAKE_C_IDENTIFIER ${directory} key)
        string(APPEND table "set(folder_at_${key} ${name})\n"
            "set(allowed_${name} ${allowed})\n"
            "set(allowed_in_tests_${name} ${allowed_in_tests})\n")
    endforeach()
    file(CONFIGURE OUTPUT ${ZELVIK_FOLDER_TABLE} CONTENT "${table}" @ONLY) # written only if it differs
endfunction()
