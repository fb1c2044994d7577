# Most of a source's compile time goes into the headers of the standard library, Qt and GoogleTest.
# They are compiled once for each kind of folder (plain, qt, widgets) and for its tests. Sources
# still include what they use. But for one of the tests no header of ours is listed: a change would
# rebuild everything.

# A precompiled header fits only sources with its own flags. Some libraries bring this one, and Qt
# brings more: a folder that gets Qt through another folder names it too.
add_compile_options(-pthread)
# <string> silences these three for itself, by a pragma that GCC 12 loses when it precompiles.
add_compile_options(-Wno-array-bounds -Wno-stringop-overflow -Wno-stringop-overread)

# Optimising the expansions of GoogleTest's macros takes longer than running them.
set(TEST_OPTIONS -O0)

set(plain_headers <algorithm> <array> <atomic> <chrono> <condition_variable> <deque> <filesystem>
    <functional> <map> <memory> <mutex> <optional> <set> <span> <string> <thread> <vector>)
set(qt_headers ${plain_headers} <QCoreApplication> <QDateTime> <QDebug> <QJsonObject> <QPointer>
    <QTimer> <QUrl> <QVariant>)
set(widgets_headers ${qt_headers} <QApplication> <QBoxLayout> <QLabel> <QMouseEvent> <QPainter>
    <QPushButton>)
set(qt_library Qt6::Core)
set(widgets_library Qt6::Widgets)

function(precompile name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "HEADERS;LIBRARIES;OPTIONS;VERSIONS")
  file(CONFIGURE OUTPUT ${name}.cpp CONTENT "")
  add_library(${name} OBJECT EXCLUDE_FROM_ALL ${PROJECT_BINARY_DIR}/${name}.cpp)
  target_precompile_headers(${name} PRIVATE ${arg_HEADERS})
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR})
  target_link_libraries(${name} PRIVATE ${arg_LIBRARIES})
  target_compile_options(${name} PRIVATE ${arg_OPTIONS})
  # No two builds of a header have the same bytes. The compiler cache reads this file in its place,
  # and so hits across work trees, and between the viewer's build and the tests'.
  file(GENERATE OUTPUT CMakeFiles/${name}.dir/cmake_pch.hxx.gch.sum
       CONTENT "${CMAKE_CXX_COMPILER_VERSION} ${Qt6_VERSION} ${arg_VERSIONS}")
endfunction()

foreach(kind plain qt widgets)
  precompile(headers_${kind} HEADERS ${${kind}_headers} LIBRARIES ${${kind}_library})
endforeach()
if(BUILD_TESTING)
  # Without the definitions that name each test's own folders.
  set_property(TARGET Qt6::Test PROPERTY INTERFACE_COMPILE_DEFINITIONS QT_TESTLIB_LIB)
  precompile(test_headers_plain HEADERS ${plain_headers} <future> <gmock/gmock.h>
             LIBRARIES GTest::gmock OPTIONS ${TEST_OPTIONS} VERSIONS ${GTest_VERSION})
  # So that a test can't miss it. The version tells the compiler cache of its changes.
  set(printer ${PROJECT_SOURCE_DIR}/tests/support/print_qt.h)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${printer})
  file(SHA256 ${printer} printer_version)
  precompile(test_headers_qt HEADERS ${widgets_headers} <QTest> <gmock/gmock.h> [["tests/support/print_qt.h"]]
             LIBRARIES GTest::gmock Qt6::Network Qt6::Test Qt6::Widgets OPTIONS ${TEST_OPTIONS}
             VERSIONS ${GTest_VERSION} ${printer_version})
endif()
