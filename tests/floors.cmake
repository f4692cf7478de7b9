# Fails when a folder of src/ includes one that its h264_component() doesn't name.
#
# ROOT is src/. FLOORS has an entry for each component: its folder, then those it uses, with spaces between them.
cmake_minimum_required(VERSION 3.22)

foreach(floor ${FLOORS})
  separate_arguments(floor)
  list(GET floor 0 folder)
  set(allowed_${folder} ${floor} h264outvideo)
  list(APPEND folders ${folder})
endforeach()
list(SORT folders ORDER DESCENDING) # a folder within another one comes first

function(folder_of path result)
  set(${result} "" PARENT_SCOPE)
  foreach(folder ${folders} h264outvideo)
    if(path MATCHES "^${folder}/")
      set(${result} ${folder} PARENT_SCOPE)
      return()
    endif()
  endforeach()
endfunction()

file(GLOB_RECURSE files RELATIVE ${ROOT} ${ROOT}/*.h ${ROOT}/*.cpp)
if(NOT files)
  message(FATAL_ERROR "no sources in ${ROOT}")
endif()
foreach(file ${files})
  folder_of(${file} own)
  file(STRINGS ${ROOT}/${file} lines REGEX "^#include \"")
  foreach(line ${lines})
    string(REGEX REPLACE "^#include \"([^\"]*)\".*" "\\1" header "${line}")
    folder_of(${header} used)
    if(NOT used IN_LIST allowed_${own})
      message(SEND_ERROR "src/${file} includes ${header}, a folder that its component doesn't name")
    endif()
  endforeach()
endforeach()
