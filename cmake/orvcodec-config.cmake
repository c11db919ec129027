# The imported target orvcodec. The shared library needs FreeType (libfreetype.so.6) when it is linked and run; hosts
# need none of FreeType's headers.
include(${CMAKE_CURRENT_LIST_DIR}/orvcodec-targets.cmake)
