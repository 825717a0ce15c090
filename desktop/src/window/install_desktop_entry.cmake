# Run by "cmake --install". The entry names the program by its whole path: not every session has all folders on PATH.
set(program ${CMAKE_INSTALL_PREFIX}/bin/Zelvik)
set(applications ${CMAKE_INSTALL_PREFIX}/share/applications)
set(entry $ENV{DESTDIR}${applications}/com.quorra.zelvik.desktop)
configure_file(${CMAKE_CURRENT_LIST_DIR}/com.quorra.zelvik.desktop.in ${entry} @ONLY)
message(STATUS "Installing: ${entry}")

# Only then do links of the scheme find it. A package does this for itself.
find_program(UPDATE_DESKTOP_DATABASE update-desktop-database)
if(UPDATE_DESKTOP_DATABASE AND NOT "$ENV{DESTDIR}")
    execute_process(COMMAND ${UPDATE_DESKTOP_DATABASE} ${applications})
endif()
