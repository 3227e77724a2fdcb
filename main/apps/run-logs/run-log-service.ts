/*
 * Lists, reads and deletes run logs through the repository, and answers problems with an error
 * text. A log file is opened only if the repository finds a run with that very path, so the path a
 * caller names is never enough by itself.
 */
import { readFile } from 'node:fs/promises'
import { APP_STATUS, type RunLogPage, type RunLogQuery } from '../../../common/apps/run-log'
import type { RunLogRepository } from './run-log-repository'

export class RunLogService {
  constructor(private readonly repository: RunLogRepository) {}

  listLogs(query?: RunLogQuery): RunLogPage {
    return this.repository.getRunLogs(query)
  }

  /** The text of a run's log file. Any other file counts as missing. */
  async getLogDetail(logPath: string): Promise<{ content: string; error: string | null }> {
    if (!logPath) return { content: '', error: '日志路径为空' }
    const run = this.repository.getRunLogByPath(logPath)
    if (!run) return { content: '', error: '日志文件不存在' }
    try {
      return { content: await readFile(logPath, 'utf8'), error: null }
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException
      // Only a missing file gets a text of its own, chosen by the status of the run: a waiting run
      // has yet to write one.
      if (code !== 'ENOENT') return { content: '', error: message }
      return {
        content: '',
        error: run.status === APP_STATUS.WAITING ? '还在排队，开始运行后才有日志' : '日志文件不存在',
      }
    }
  }

  deleteLog(logId: string): { success: true } | { success: false; error: string } {
    if (!logId) return { success: false, error: '缺少 logId' }
    this.repository.deleteRunLog(logId)
    return { success: true }
  }
}
