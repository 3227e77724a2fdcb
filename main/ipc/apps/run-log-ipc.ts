/*
 * Answers the run log operations from the service: listing takes the request data whole, detail
 * picks its `path`, and deletion its `logId`.
 */
import { runLog } from '../../../common/ipc/channels/apps'
import type { RunLogService } from '../../apps/run-logs/run-log-service'
import { handleOperations } from '../../desktop/handle-family'

export function registerRunLogIpc(service: RunLogService): void {
  handleOperations(runLog, {
    list: (_context, { data }) => service.listLogs(data),
    detail: (_context, { data }) => service.getLogDetail(data.path),
    delete: (_context, { data }) => service.deleteLog(data.logId),
  })
}
