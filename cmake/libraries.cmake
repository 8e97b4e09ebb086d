# Every library that the system calls, each from the distribution's packages (see `packages` in the script `run`).
find_package(PkgConfig REQUIRED)

function(norvane_library name module)
    pkg_check_modules(${name} REQUIRED IMPORTED_TARGET ${module})
endfunction()

norvane_library(epoxy epoxy)
norvane_library(egl egl)
norvane_library(xcb xcb)
norvane_library(xcb_shm xcb-shm)
norvane_library(xcb_randr xcb-randr)
norvane_library(freetype freetype2)
norvane_library(fontconfig fontconfig)
norvane_library(fribidi fribidi)
norvane_library(png libpng)
norvane_library(jpeg libjpeg)
norvane_library(sqlite sqlite3)
find_package(ZLIB REQUIRED)
find_package(Boost CONFIG REQUIRED COMPONENTS iostreams)
find_package(Threads REQUIRED)
find_library(MESHOPTIMIZER meshoptimizer REQUIRED)
find_library(SQUISH squish REQUIRED)  # its pkg-config file names folders that are not there
find_package(embree REQUIRED)  # 3 or 4
find_package(TBB REQUIRED)
find_package(OpenMP REQUIRED)  # squish works with its threads

set(platform_libraries PkgConfig::epoxy PkgConfig::egl PkgConfig::xcb PkgConfig::xcb_shm PkgConfig::xcb_randr
    PkgConfig::freetype PkgConfig::fontconfig PkgConfig::fribidi PkgConfig::png PkgConfig::jpeg ${SQUISH}
    ${MESHOPTIMIZER} Threads::Threads ${CMAKE_DL_LIBS})
set(room_libraries ZLIB::ZLIB Boost::iostreams)
set(host_libraries PkgConfig::sqlite)
