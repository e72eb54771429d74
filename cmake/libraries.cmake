find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)

pkg_check_modules(protobuf REQUIRED IMPORTED_TARGET protobuf)
pkg_check_modules(platform REQUIRED IMPORTED_TARGET
                  geos icu-i18n icu-uc libcrypto libcurl libdeflate libssl libzip proj pugixml shapelib
                  sqlite3 zlib)
# Its pkg-config file asks for minizip in Debian 13, whose zip.h hides that of libzip.
find_library(xlsxwriter xlsxwriter REQUIRED)

# What shows in the platform's headers, and what only its own sources see.
add_library(shared_libraries INTERFACE)
target_link_libraries(shared_libraries INTERFACE PkgConfig::protobuf Threads::Threads)
add_library(platform_libraries INTERFACE)
target_link_libraries(platform_libraries INTERFACE PkgConfig::platform ${xlsxwriter} ${CMAKE_DL_LIBS})

# One source file needs it; its headers, and those of GLib, stay out of the way of all others.
pkg_check_modules(gsf REQUIRED libgsf-1)
list(TRANSFORM gsf_INCLUDE_DIRS PREPEND -isystem)
set_source_files_properties(platform/base/compound_file.cpp PROPERTIES COMPILE_OPTIONS "${gsf_INCLUDE_DIRS}")
target_link_libraries(platform_libraries INTERFACE ${gsf_LINK_LIBRARIES})
