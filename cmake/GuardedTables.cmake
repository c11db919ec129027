# The address sanitizer puts no guards around what many files bring along and the linker keeps once: inline tables, and
# the tables in inline functions. Its builds read copies of the modules' headers in which all that is inline is static
# too. The copies follow their headers, and messages name the true files. Only tables inside classes stay unguarded.
set(guarded ${PROJECT_BINARY_DIR}/guarded)
file(GLOB_RECURSE headers CONFIGURE_DEPENDS RELATIVE ${ORV_HEADERS} ${ORV_HEADERS}/*.h)
foreach(header IN LISTS headers)
    file(READ ${ORV_HEADERS}/${header} text)
    string(REPLACE "inline " "static inline " text "${text}")
    file(CONFIGURE OUTPUT ${guarded}/${header} CONTENT "#line 1 \"${ORV_HEADERS}/${header}\"\n${text}" @ONLY)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${ORV_HEADERS}/${header})
endforeach()
set(ORV_HEADERS ${guarded})
