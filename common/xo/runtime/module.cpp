#include "common/xo/runtime/module.h"

#include <iterator>

namespace xo::common {

Module::Module() {
  if (m_manager) m_manager->register_module(this);
}

Module::~Module() {
  if (m_manager) m_manager->unregister_module(this);
}

std::ostringstream& Module::dump(std::ostringstream& out, int level) {
  out << dump(level);
  return out;
}

const char* Module::state_s(int state) {
  static constexpr const char* kTexts[] = {"INITIALIZING", "INITIALIZED\t", "STARTING\t",
                                           "STARTED\t\t",  "RUNNING\t\t",   "STOPPING\t",
                                           "STOPPED\t\t",  "FINISHING\t",   "FINISHED\t"};
  return state >= 0 && state < std::ssize(kTexts) ? kTexts[state] : "Unknown";
}

void Module_Manager::register_module(Module* module) {
  const std::scoped_lock lock(m_lock);
  m_modules.insert(module);
}

void Module_Manager::unregister_module(Module* module) {
  const std::scoped_lock lock(m_lock);
  m_modules.erase(module);
}

std::ostringstream& Module_Manager::dump(std::ostringstream& out, const char* name, int level) {
  if (!Module::mm_) {
    out << "module manager is not useable.\n\n";
    return out;
  }
  const std::scoped_lock lock(m_lock);
  if (name) {
    for (Module* module : m_modules) {
      if (module->name() == std::string(name)) {
        module->dump(out, level);
        break;
      }
    }
    return out;
  }
  out << "current active modules:\n\tIndex\tName\t\tState\t\tType\tAddress\t\tSize\n\n";
  int index = 0;
  for (const Module* module : m_modules) {
    out << '\t' << ++index << '\t' << module->name() << "\t\t" << Module::state_s(module->state())
        << "\t\t" << module->type() << '\t' << static_cast<const void*>(module) << '\t'
        << module->size() << '\n';
  }
  return out;
}

}  // namespace xo::common
