import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { type RunReceiptFile, receiptFileName, type StagedOutput } from '../../../common/apps/executor-contract'
import type { Task } from '../task-file'
import type { RowStore } from './rows'

interface Outcome {
  task: Task
  rows: RowStore
  resultPath?: string
  /** Pictures and downloads. */
  files: StagedOutput[]
  warnings: string[]
  failure?: string
}

export async function writeReceipt({ task, rows, resultPath, files, warnings, failure }: Outcome): Promise<void> {
  const count = rows.all.length
  const result = resultPath ? [{ name: basename(resultPath), path: resultPath, description: `${count} 行数据` }] : []
  const columns = Object.fromEntries(rows.columns.map(({ name }) => [name, rows.all.map(row => row[name])]))
  const receipt: RunReceiptFile = {
    task_id: task.task_id,
    appCode: task.app_id,
    executedAt: new Date().toISOString(),
    status: failure ? 'failed' : 'success',
    summary: {
      intent: `提取 ${count} 行数据`,
      highlights: [`${count} 行`, ...result.map(({ name }) => name)],
      error: failure,
    },
    // A column of one of these two names is what the flow's author means by it.
    outputs: { items: rows.all, count, ...columns },
    warnings,
    staged_outputs: isForConversation(task) ? [...result, ...files] : [],
  }
  const folder = join(task.data_dir, 'result')
  const path = join(folder, receiptFileName(task.task_id))
  await mkdir(folder, { recursive: true })
  try {
    await writeFile(`${path}.tmp`, JSON.stringify(receipt))
    await rename(`${path}.tmp`, path)
  } finally {
    await rm(`${path}.tmp`, { force: true })
  }
}

/** Staged files are handed to a conversation. A receipt that names some can't be read where there is none. */
function isForConversation({ settings, task_id }: Task): boolean {
  const [session, taskId, outputs] = settings.savePath.split(/[\\/]/).filter(Boolean).slice(-3)
  return outputs === 'outputs' && taskId === task_id && session !== 'workspace'
}
