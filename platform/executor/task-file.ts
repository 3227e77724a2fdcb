/*
 * Turns the task file into the one object that the rest of the run works from. The outer JSON is
 * checked first, then its `schema` is decrypted with the caller's key and iv, and settings, graph
 * and declared inputs are taken from the document inside. What is thrown on the way reaches
 * main.ts, which ends the process with a message.
 */
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import { runLogFileName, runLogFolderName } from '../../common/apps/executor-contract'
import { withTypesOf } from '../../common/apps/flow-steps'
import { isRecord } from '../../common/is-record'
import { decryptBase64ToJson } from '../payload-cipher'

/**
 * A field with `catch` falls back to its default when it is missing or of the wrong type. A fault
 * in one of the others rejects the whole file.
 */
const TaskFile = z.object({
  task_id: z.string().min(1),
  app_id: z.string(),
  app_name: z.string(),
  schema: z.string(),
  user_dir: z.string().min(1),
  is_close_chrome: z.number(),
  data_dir: z.string().min(1),
  browser_path: z.string(),
  output_params: z.array(z.unknown()).catch([]),
  user_files: z.array(z.string()).catch([]),
  is_own_app: z.boolean().catch(false),
})

/**
 * With a `saveThreshold` of 10 the csv file is written at every tenth new row, so a killed run
 * loses nine at most. The two last settings are switches that count as on when they are 1.
 */
const SETTINGS = {
  savePath: '',
  outputFormat: 'csv',
  saveName: '',
  saveThreshold: 10,
  quitWaitTime: 0,
  removeDuplicate: 0,
  maximizeWindow: 1,
}

export type Task = ReturnType<typeof readTaskFile>

/** The file holds the run's inputs in the clear, so it is gone once it has been read. */
export function readTaskFile(path: string, key: string, iv: string) {
  const text = readFileSync(path, 'utf8')
  const { schema, output_params, ...file } = TaskFile.parse(JSON.parse(text))
  rmSync(path, { force: true })
  // An empty text becomes an empty document. It has no graph, which `runTask` reports as a
  // failure.
  const document: unknown = JSON.parse(decryptBase64ToJson(schema, key, iv, true) || '{}')
  const settings = withTypesOf(SETTINGS, document)
  const logFolder = join(file.data_dir, runLogFolderName(file.app_id, file.task_id))
  return {
    ...file,
    settings,
    graph: isRecord(document) ? document.graph : undefined,
    variables: declaredVariables(isRecord(document) ? document.globalParams : undefined),
    outputs: output_params.map(output => withTypesOf({ name: '', type: 'text', recordASField: 0 }, output)),
    logPath: join(logFolder, runLogFileName(file.task_id)),
    resultFolder: settings.savePath.trim() || logFolder,
  }
}

/** The values of the inputs that stand in no step: the author refers to them by name. */
function declaredVariables(globalParams: unknown): ReadonlyMap<string, unknown> {
  const declared = (Array.isArray(globalParams) ? globalParams : []).filter(param => isRecord(param) && !param.binding)
  // Only null or undefined gives way to the default, so 0 or an empty text stays. Of two inputs
  // with the same name the later one counts.
  return new Map(declared.map(({ name, value, defaultValue }) => [String(name), value ?? defaultValue]))
}
