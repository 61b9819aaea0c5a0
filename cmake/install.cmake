# The library, its headers, and what find_package and pkg-config read. No installed file names the
# prefix, so it may be chosen when installing, and moved afterwards.

install(TARGETS rud_kernels EXPORT rud_kernels INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(DIRECTORY include/rud DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})

set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/rud_kernels)
install(EXPORT rud_kernels NAMESPACE rud:: FILE rud_kernelsConfig.cmake
  DESTINATION ${package_folder})
include(CMakePackageConfigHelpers)
write_basic_package_version_file(rud_kernelsConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/rud_kernelsConfigVersion.cmake DESTINATION ${package_folder})

file(RELATIVE_PATH headers_from_library
  ${CMAKE_INSTALL_FULL_LIBDIR} ${CMAKE_INSTALL_FULL_INCLUDEDIR})
configure_file(cmake/rud_kernels.pc.in rud_kernels.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/rud_kernels.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
