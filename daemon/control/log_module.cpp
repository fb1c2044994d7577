#include "daemon/control/log_module.h"

#include "common/xo/runtime/log_manager.h"
#include "common/xo/runtime/singleton.h"
#include "daemon/config/config.h"

using namespace xo::common;

int mxget::log_manager::init(std::vector<std::string>& options) {
  if (state() != FINISHED) return -1;
  name("log_manager");
  Log_Manager& logger = *Singleton<Log_Manager>::instance();
  if (!m_pool) {
    logger.log(LM_ERROR, "log_manager::init null mpm");
    return -1;
  }
  m_resolver.pool(m_pool);
  m_resolver.init(options);

  const config& settings = *Singleton<config>::instance();
  if (settings.logLevel > 0 || settings.logSinks > 0) {
    logger.priority_mask(settings.logLevel | LM_INFO | LM_WARNING | LM_ERROR | LM_RAW |
                         LM_STDOUT_ONLY);
    logger.destination_mask(settings.logSinks | Log_Manager::STDOUT | Log_Manager::ASYNC);
    logger.format_mask(Log_Manager::PRIORITY | Log_Manager::TIME | Log_Manager::THREAD);
    if (!settings.logFile.empty()) logger.logfile(settings.logFile);
    logger.io_service(m_pool->get_io_service());
    logger.init(0, nullptr);
  }
  state(INITIALIZED);
  return 0;
}
