/*
 * Parses the parameters of a run and, when an agent has started it, points its output to the given
 * folder. That folder then replaces both the save path among the variables and the one in
 * runConfig; other runs keep what they were given.
 */
import type { RunTriggerType } from '../../../common/apps/run-queue'
import { isRecord } from '../../../common/is-record'
import { log } from '../../logging/product-log'
import { textOrNull } from '../../store/stored-values'

const SAVE_PATH_PARAM_NAME = '保存地址'

export type RunParams = Record<string, unknown>

/** An agent's run writes into its own working folder, wherever the app or its caller would have it. */
export function prepareAppRunArtifacts(
  paramsJson: string,
  outputDir: string,
  triggerType: RunTriggerType,
): { runParams: RunParams; workspaceOutputDir?: string } {
  const runParams = readRunParams(paramsJson)
  if (triggerType !== 'agent') return { runParams }
  rewriteBusinessSavePathParam(runParams, outputDir)
  // savePath comes last, so it wins over one from the caller while the other settings stay.
  runParams.runConfig = { ...recordOf(runParams.runConfig), savePath: outputDir }
  return { runParams, workspaceOutputDir: outputDir }
}

export function rewriteBusinessSavePathParam(runParams: RunParams, outputDir: string): void {
  // Without a list of variables the parameters are plain names with values. The key is replaced
  // only where it exists, never added.
  if (!Array.isArray(runParams.globalParams) && SAVE_PATH_PARAM_NAME in runParams) {
    runParams[SAVE_PATH_PARAM_NAME] = outputDir
  }
  for (const param of recordsOf(runParams.globalParams)) {
    const names = [param.name, param.id, recordOf(param.inputConfig).displayName].map(textOrNull)
    // Changes the variable inside runParams itself. The default is set too, so the old path
    // remains in neither field.
    if (names.includes(SAVE_PATH_PARAM_NAME)) Object.assign(param, { value: outputDir, defaultValue: outputDir })
  }
}

function readRunParams(paramsJson: string): RunParams {
  try {
    return recordOf(JSON.parse(paramsJson || '{}'))
  } catch {
    // The parser's own words would quote the text, and that may hold a password.
    log.error('解析 runParams 失败: not JSON')
    return {}
  }
}

export const recordOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})

export const recordsOf = (list: unknown): Record<string, unknown>[] =>
  Array.isArray(list) ? list.filter(isRecord) : []
