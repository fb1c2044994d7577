#pragma once

#include <malloc.h>

// For a program that plays films, before it starts any thread. Every film has threads of its own,
// the allocator spreads them over many arenas, and each arena keeps what was freed in it: the
// program would grow with every film to several times its need.
inline void UseOneMemoryArena() { mallopt(M_ARENA_MAX, 1); }

// What a film has freed lies between blocks that are still used, and would stay with the program.
// This gives it back, but no thread can take memory meanwhile, for up to a quarter of a second.
inline void ReturnFreeMemory() { malloc_trim(0); }
