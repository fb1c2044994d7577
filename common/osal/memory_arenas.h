#pragma once

#include <malloc.h>

// For a program that plays films, before it starts any thread. Every film has threads of its own,
// the allocator spreads them over many arenas, and each arena keeps what was freed in it: the
// program would grow with every film to several times its need.
inline void UseOneMemoryArena() { mallopt(M_ARENA_MAX, 1); }
