/*
 * Finds the receipt of a run and reads it into one shape, whichever of the two key spellings it
 * uses. Most fields of a wrong type fall back to a default, but text that isn't JSON, a value that
 * isn't an object and malformed staged_outputs make parseReceipt throw.
 */
import { dirname, join } from 'node:path'
import { z } from 'zod'
import type { AppRunReceipt } from '../../../common/apps/app-runs'
import { receiptFileName } from '../../../common/apps/executor-contract'

/**
 * A wrong type reads as absent, so parseReceipt goes on to the other spelling: task_id 5 with
 * taskId "a" gives "a". An empty string is still text and wins.
 */
const optionalText = z.string().optional().catch(undefined)

// Other executors than ours write some keys in another way.
const receiptFile = z.object({
  task_id: optionalText,
  taskId: optionalText,
  appCode: optionalText,
  app_code: optionalText,
  executedAt: optionalText,
  executed_at: optionalText,
  status: z.string().catch('failed'),
  summary: z
    .looseObject({
      intent: optionalText,
      highlights: z.array(z.string()).optional().catch(undefined),
      error: optionalText,
      cancelled: z.boolean().optional().catch(undefined),
    })
    .catch(() => ({})),
  outputs: z.record(z.string(), z.unknown()).catch(() => ({})),
  warnings: z.array(z.unknown()).catch(() => []),
  staged_outputs: z
    .array(z.object({ name: z.coerce.string().nullish(), path: optionalText, description: optionalText }))
    .nullish(),
})

/**
 * Goes together with dataDirOfLog: a log at /d/run/x.log gives /d, and the receipt lies in
 * /d/result.
 */
export const receiptPath = (dataDir: string, taskId: string): string => join(dataDir, 'result', receiptFileName(taskId))

/** The data folder that a run really had. The setting may name another one by now. */
export const dataDirOfLog = (logPath: string): string => dirname(dirname(logPath))

/** Fails when the text is no receipt. */
export function parseReceipt(text: string, taskId: string): AppRunReceipt {
  const file = receiptFile.parse(JSON.parse(text))
  return {
    taskId: file.task_id ?? file.taskId ?? taskId,
    appCode: file.appCode ?? file.app_code ?? '',
    executedAt: file.executedAt ?? file.executed_at ?? '',
    status: file.status,
    summary: file.summary,
    outputs: file.outputs,
    warnings: file.warnings,
    stagedOutputs: (file.staged_outputs ?? []).map(({ name, ...rest }) => ({
      name: name ?? '',
      ...rest,
      status: 'staged',
    })),
  }
}
