#pragma once

#include <cstdarg>
#include <cstdint>

// The log sink of the embedding application: one for the process. Any thread may call.

// Gets one line at a time, without a line end, with the sink's lock held: it must not log.
using mvplog_write_fn = void (*)(void* context, const char* text);

// Replaces the one before.
void mvplog_set_callback(void* context, mvplog_write_fn write);
// When it returns, the write function doesn't run any more.
void mvplog_clear_callback();

void mvplog_set_muted(int32_t muted);
// Ask before building a prefix.
int32_t mvplog_is_muted();
// There is a sink, and it is not muted.
bool mvplog_is_heard();

void mvplog_write(const char* text);
// The prefix, which may be null, and the message: 1023 characters at most.
[[gnu::format(printf, 2, 3)]] void mvplog_printf(const char* prefix, const char* format, ...);
[[gnu::format(printf, 2, 0)]] void mvplog_vprintf(const char* prefix, const char* format,
                                                  va_list arguments);
