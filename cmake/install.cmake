# What a host needs: the module with the library below it, in a folder of their own, and the public headers; and the
# reference host for those who begin with it. find_package(Norvane) then gives Norvane::Norvane and Norvane::host.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

set(module_folder ${CMAKE_INSTALL_LIBDIR}/norvane)
set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/Norvane)

# Tarvix belongs beside the host program, if it bakes light. What players may lack, or have in another version, comes
# along: the folder is all that a game gives away.
install(TARGETS Norvane platform host Tarvix
    RUNTIME_DEPENDENCIES
        PRE_INCLUDE_REGEXES
            "^lib(boost_iostreams|bz2|embree[34]|epoxy|fribidi|gomp|jpeg|meshoptimizer|sqlite3|squish|tbb)\\."
        PRE_EXCLUDE_REGEXES .
    LIBRARY DESTINATION ${module_folder})
install(CODE "set(FOLDER \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/${module_folder}\")")
install(SCRIPT cmake/licences.cmake)
install(TARGETS Brenmoc RUNTIME DESTINATION ${module_folder}/Tools)  # belongs beside the host program
# Tools find the module and each other beside themselves; people find the tools among their programs.
install(TARGETS ${tools} RUNTIME DESTINATION ${module_folder})
foreach(tool IN LISTS tools)
    file(RELATIVE_PATH place /${CMAKE_INSTALL_BINDIR} /${module_folder}/${tool})
    install(CODE "
        set(programs \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/${CMAKE_INSTALL_BINDIR}\")
        file(MAKE_DIRECTORY \${programs})
        file(CREATE_LINK ${place} \${programs}/${tool} SYMBOLIC)")
endforeach()

install(DIRECTORY include/norvane DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(DIRECTORY host DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/norvane_host FILES_MATCHING PATTERN *.h
        PATTERN examples EXCLUDE)
# Headers and documents name each other by their places in the repository.
set(document_folder ${CMAKE_INSTALL_DATAROOTDIR}/doc/norvane)
install(FILES README.md DESTINATION ${document_folder})
install(DIRECTORY docs DESTINATION ${document_folder})
install(FILES data/README.md DESTINATION ${document_folder}/data)

configure_package_config_file(cmake/NorvaneConfig.cmake.in NorvaneConfig.cmake
    INSTALL_DESTINATION ${package_folder}
    PATH_VARS module_folder CMAKE_INSTALL_INCLUDEDIR)
write_basic_package_version_file(NorvaneConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/NorvaneConfig.cmake ${PROJECT_BINARY_DIR}/NorvaneConfigVersion.cmake
    DESTINATION ${package_folder})
