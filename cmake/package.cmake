# Installs the headers and the library, and tells pkg-config and CMake of them. Both find them from their own place,
# so the prefix may be chosen when installing, and the folder may move.
include(CMakePackageConfigHelpers)

install(DIRECTORY include/h264outvideo DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(TARGETS h264outvideo EXPORT h264outvideo LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})

set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/h264outvideo)
install(EXPORT h264outvideo NAMESPACE h264outvideo:: FILE h264outvideoConfig.cmake DESTINATION ${package_folder})
write_basic_package_version_file(h264outvideoConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/h264outvideoConfigVersion.cmake DESTINATION ${package_folder})

file(RELATIVE_PATH headers_from_libraries ${CMAKE_INSTALL_FULL_LIBDIR} ${CMAKE_INSTALL_FULL_INCLUDEDIR})
configure_file(cmake/h264outvideo.pc.in h264outvideo.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/h264outvideo.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
