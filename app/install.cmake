# What depends on the prefix, which `cmake --install --prefix` names only at that time.
get_filename_component(prefix "${CMAKE_INSTALL_PREFIX}" ABSOLUTE)
set(root "$ENV{DESTDIR}${prefix}")

file(MAKE_DIRECTORY "${root}/bin")
file(CREATE_LINK ../lib/mirvo/mirvo "${root}/bin/mirvo" SYMBOLIC)
# Only where it must be quoted. Without a desktop, xdg-open takes the first word for the program,
# quotes and all, and passes over an entry whose program it doesn't find: "env" it does.
set(program "${prefix}/bin/mirvo")
if(program MATCHES "[ \t\n\"'\\\\<>~|&;$*?#()`]")
  set(program "env \"${program}\"")
endif()
configure_file("${CMAKE_CURRENT_LIST_DIR}/mirvo.desktop.in" "${root}/share/applications/mirvo.desktop")
list(APPEND CMAKE_INSTALL_MANIFEST_FILES "${prefix}/bin/mirvo"
     "${prefix}/share/applications/mirvo.desktop")

# File managers read the film types from this program's cache. A package's own scripts run it.
if("$ENV{DESTDIR}" STREQUAL "")
  execute_process(COMMAND update-desktop-database -q "${root}/share/applications")
endif()
