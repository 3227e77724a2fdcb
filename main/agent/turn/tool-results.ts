import { extname } from 'node:path'
import { getSessionPath } from '../../config/sessions/session-folders'
import { guardLargeResult } from '../../sources/results/large-result-guard'
import type { AgentEventOf } from '../events/agent-event'
import { classifyToolFailure } from '../events/tool-failure'
import { runMiniCompletion } from './auxiliary-queries'
import type { RunningTurn } from './running-turn'
import type { TurnHost } from './turn-host'

/** The command-line tools that turn a file, which Read can't open, into text. */
const CONVERTIBLE_FILE_HINTS: Readonly<Record<string, readonly string[]>> = {
  pdf: ['markitdown', 'pdf-tool extract'],
  docx: ['markitdown'],
  xlsx: ['markitdown', 'xlsx-tool read'],
  pptx: ['markitdown', 'pptx-tool extract'],
  doc: ['markitdown'],
  xls: ['markitdown'],
  ppt: ['markitdown'],
  msg: ['markitdown'],
  eml: ['markitdown'],
  rtf: ['markitdown'],
  ics: ['ical-tool read'],
}

/** A tool result as the session keeps it: no binary content, nothing endless, and help after some failures. */
export async function finishToolResult(
  host: TurnHost,
  turn: RunningTurn,
  event: AgentEventOf<'tool_result'>,
): Promise<AgentEventOf<'tool_result'>> {
  const { toolName = 'unknown', input, isError, result } = event
  if (isError) {
    logFailure(host, event)
    const tip = toolName === 'Read' ? conversionTip(input?.file_path) : undefined
    return tip && result ? { ...event, result: `${result}\n\n${tip}` } : event
  }
  if (!result) return event
  const notice = await guardLargeResult(result, {
    sessionPath: getSessionPath(host.config.workspace.rootPath, host.modeSessionId),
    toolName,
    input,
    summarize: prompt => runMiniCompletion(host, prompt, turn.abortController),
  })
  return notice ? { ...event, result: notice } : event
}

function conversionTip(path: unknown): string | undefined {
  if (typeof path !== 'string') return undefined
  const tools = CONVERTIBLE_FILE_HINTS[extname(path).slice(1).toLowerCase()]
  const commands = tools?.map(tool => `\`${tool} "${path}"\``).join(' or ')
  return commands && `Tip: Use ${commands} to convert this file to readable text.`
}

/** The log of failures is counted by these lines. */
function logFailure(host: TurnHost, event: AgentEventOf<'tool_result'>): void {
  const { toolName, toolUseId, result, structuredContent } = event
  const bucket = classifyToolFailure({ result, structuredContent })
  const failure = { sessionId: host.modeSessionId, toolName, toolUseId, bucket, platform: process.platform }
  host.debug(`__TOOL_FAILURE_BUCKET__${JSON.stringify(failure)}`)
}
