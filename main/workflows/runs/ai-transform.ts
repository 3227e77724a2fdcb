import type { WorkflowRun, WorkflowValues } from '../../../common/workflows/workflow-run'
import type { WorkspaceBridgeSessionBridge } from '../../apps/bridge/session-bridge'
import { jsonSpans, parseSpan } from '../planning/model-json'
import { safeStringify, truncateForPrompt } from './prompt-text'
import type { TransformCommand } from './workflow-engine'
import { ownerOf } from './workflow-run-store'

const LONGEST_QUOTE = 500

/** Has the model of the run's conversation turn earlier results into the step's outputs. */
export async function executeAiTransform(
  sessions: Pick<WorkspaceBridgeSessionBridge, 'runAiTransform'>,
  run: WorkflowRun,
  command: TransformCommand,
): Promise<WorkflowValues> {
  const owner = ownerOf(run)
  if (!owner) throw new Error('ai_transform requires a sessionId in workflow context')
  const reply = (await sessions.runAiTransform(owner, buildAiTransformPrompt(run, command))).trim()
  const outputs = jsonSpans(reply).map(parseSpan).find(Boolean)
  if (!outputs) throw new Error(`AI transform did not return a JSON object: ${truncateForPrompt(reply, LONGEST_QUOTE)}`)
  return outputs
}

function buildAiTransformPrompt({ goal, steps }: WorkflowRun, { prompt, inputs }: TransformCommand): string {
  const upstream = steps
    .filter(({ status, outputs }) => status === 'completed' && outputs)
    .map(({ definitionId: id, label, type, outputs }) => ({ id, label, type, outputs }))
  return [
    '你是 Korvane 工作流中的 ai_transform 数据处理器。',
    '请根据用户工作流目标、当前步骤指令、当前输入和上游步骤输出，生成给工作流后续步骤使用的结构化 JSON。',
    '',
    '硬性要求：',
    '1. 只输出一个 JSON object，不要 Markdown，不要解释。',
    '2. JSON 顶层必须是对象；字段名应稳定、简洁，并符合当前步骤指令。',
    '3. 如果无法提取目标数据，也要返回对象，例如 {"items":[],"reason":"..."}。',
    '',
    `工作流目标：${goal}`,
    `当前步骤指令：${prompt}`,
    '',
    '当前步骤输入：',
    safeStringify(inputs),
    '',
    '上游已完成步骤输出：',
    safeStringify(upstream),
  ].join('\n')
}
