#pragma once

#include "media/libnetcache/manager/mv_makers.h"

// The sources and the preload manager that the cache runs with.
MVMakers mv_source_makers();
