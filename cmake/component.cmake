# h264_component(NAME [HOT] [DIR folder] [EXCLUDE folder] [USES names...])
#
# Makes a static library c_NAME of every source below src/NAME (or DIR), or an interface of a folder of headers.
# Sources whose names end in _sse41 or _avx2 are compiled for that processor tier. HOT folders hold inner loops.
#
# The folder may include the components that it names and no others: tests/floors.cmake holds it to that. They
# must have been declared before it, so there are no circles.
function(h264_component name)
  cmake_parse_arguments(ARG "HOT" "DIR;EXCLUDE" "USES" ${ARGN})
  if(NOT ARG_DIR)
    set(ARG_DIR ${name})
  endif()
  set(root ${PROJECT_SOURCE_DIR}/src)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${root}/${ARG_DIR}/*.cpp)
  if(ARG_EXCLUDE)
    list(FILTER sources EXCLUDE REGEX "/src/${ARG_EXCLUDE}/")
  endif()

  set(floor ${ARG_DIR})
  foreach(used ${ARG_USES})
    if(NOT TARGET c_${used})
      message(FATAL_ERROR "${name} uses ${used}, which doesn't lie below it")
    endif()
    get_property(folder GLOBAL PROPERTY H264_FOLDER_${used})
    string(APPEND floor " ${folder}")
  endforeach()
  set_property(GLOBAL PROPERTY H264_FOLDER_${name} ${ARG_DIR})
  set_property(GLOBAL APPEND PROPERTY H264_FLOORS ${floor})

  list(TRANSFORM ARG_USES PREPEND c_)
  if(NOT sources)
    add_library(c_${name} INTERFACE)
    target_link_libraries(c_${name} INTERFACE ${ARG_USES})
    return()
  endif()
  add_library(c_${name} STATIC ${sources})
  target_link_libraries(c_${name} PUBLIC ${ARG_USES} Threads::Threads ${CMAKE_DL_LIBS})
  if(ARG_HOT)
    target_compile_options(c_${name} PRIVATE $<$<CONFIG:Release,RelWithDebInfo>:-O3>)
  endif()

  foreach(source ${sources})
    if(source MATCHES "_sse41\\.cpp$")
      set_source_files_properties(${source} PROPERTIES COMPILE_OPTIONS "-mssse3;-msse4.1")
    elseif(source MATCHES "_avx2\\.cpp$")
      set_source_files_properties(${source} PROPERTIES COMPILE_OPTIONS "-mavx2")
    endif()
  endforeach()
endfunction()
