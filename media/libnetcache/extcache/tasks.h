#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "media/libnetcache/extcache/task_queue.h"

// After a crash or a change of the layout: removes all that is stored in `path`.
class recovery_task : public task_t {
 public:
  explicit recovery_task(std::string path) : m_path(std::move(path)) {}
  int32_t priority() const override { return 0; }
  void process(extblock_manager_t& manager) override;

 private:
  const std::string m_path;
};

// Looks through what earlier runs have left.
class init_task : public task_t {
 public:
  int32_t priority() const override { return 1; }
  void process(extblock_manager_t& manager) override;
};

// Removes the content that is stored in `path`.
class recycle_task : public task_t {
 public:
  explicit recycle_task(std::string path) : m_path(std::move(path)) {}
  int32_t priority() const override { return 1; }
  void process(extblock_manager_t& manager) override;

 private:
  const std::string m_path;
};
