/*
 * Lets the tasks work through the manager or a walk with recycle_visitor, where depth 2 keeps
 * `m_path` itself and depth 1 may remove it too.
 */
#include "media/libnetcache/extcache/tasks.h"

#include "media/libnetcache/extcache/extblock_manager.h"
#include "media/libnetcache/extcache/visitors.h"

void recovery_task::process(extblock_manager_t& manager) {
  recycle_visitor visitor(true);
  visit(manager, visitor, m_path, 2);
}

void init_task::process(extblock_manager_t& manager) { manager.do_init_task(); }

void recycle_task::process(extblock_manager_t& manager) {
  recycle_visitor visitor(true);
  visit(manager, visitor, m_path, 1);
}
