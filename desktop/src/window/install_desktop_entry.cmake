# Run by "cmake --install". The entry uses an absolute path, because the session's PATH may not include the program.
set(program ${CMAKE_INSTALL_PREFIX}/bin/Zelvik)
set(applications ${CMAKE_INSTALL_PREFIX}/share/applications)
set(entry $ENV{DESTDIR}${applications}/com.quorra.zelvik.desktop)
configure_file(${CMAKE_CURRENT_LIST_DIR}/com.quorra.zelvik.desktop.in ${entry} @ONLY)
message(STATUS "Installing: ${entry}")

# Needed for zelvik:// links to find the entry. Packages (DESTDIR) run it themselves.
find_program(UPDATE_DESKTOP_DATABASE update-desktop-database)
if(UPDATE_DESKTOP_DATABASE AND NOT "$ENV{DESTDIR}")
    execute_process(COMMAND ${UPDATE_DESKTOP_DATABASE} ${applications})
endif()
