import { readFile } from 'node:fs/promises'
import type { RunLogPage, RunLogQuery } from '../../../common/apps/run-log'
import type { RunLogRepository } from './run-log-repository'

export class RunLogService {
  constructor(private readonly repository: RunLogRepository) {}

  listLogs(query?: RunLogQuery): RunLogPage {
    return this.repository.getRunLogs(query)
  }

  /** The text of a run's log file. Any other file counts as missing. */
  async getLogDetail(logPath: string): Promise<{ content: string; error: string | null }> {
    if (!logPath) return { content: '', error: '日志路径为空' }
    if (!this.repository.hasLogFile(logPath)) return { content: '', error: '日志文件不存在' }
    try {
      return { content: await readFile(logPath, 'utf8'), error: null }
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException
      return { content: '', error: code === 'ENOENT' ? '日志文件不存在' : message }
    }
  }

  deleteLog(logId: string): { success: true } | { success: false; error: string } {
    if (!logId) return { success: false, error: '缺少 logId' }
    this.repository.deleteRunLog(logId)
    return { success: true }
  }
}
