import { extname } from 'node:path'
import { endingsOf } from '../../../common/file-kinds'
import { getSessionPath } from '../../config/sessions/session-folders'
import { guardLargeResult } from '../../sources/results/large-result-guard'
import type { AgentEventOf } from '../events/agent-event'
import { classifyToolFailure } from '../events/tool-failure'
import type { TurnHost } from './turn-host'

/** Formats that Read can't open, but a script can. */
const CONVERTIBLE_EXTENSIONS = [...endingsOf(({ reading }) => reading === 'service'), 'msg', 'eml', 'rtf', 'ics']

/** A tool result as the session keeps it: no binary content, nothing endless, and help after some failures. */
export async function finishToolResult(
  host: TurnHost,
  event: AgentEventOf<'tool_result'>,
): Promise<AgentEventOf<'tool_result'>> {
  const { toolName = 'unknown', input, isError, result } = event
  if (isError) {
    logFailure(host, event)
    const tip = toolName === 'Read' ? conversionTip(input?.file_path) : undefined
    return tip && result ? { ...event, result: `${result}\n\n${tip}` } : event
  }
  if (!result) return event
  // The model has the whole result already. For the transcript a preview will do, and no answer waits for a summary.
  const notice = await guardLargeResult(result, {
    sessionPath: getSessionPath(host.config.workspace.rootPath, host.modeSessionId),
    toolName,
    input,
  })
  return notice ? { ...event, result: notice } : event
}

function conversionTip(path: unknown): string | undefined {
  if (typeof path !== 'string') return undefined
  const isConvertible = CONVERTIBLE_EXTENSIONS.includes(extname(path).slice(1).toLowerCase())
  return isConvertible
    ? 'Tip: Convert this file to readable text with a script and a library for its format.'
    : undefined
}

/** The log of failures is counted by these lines. */
function logFailure(host: TurnHost, event: AgentEventOf<'tool_result'>): void {
  const { toolName, toolUseId, result, structuredContent } = event
  const bucket = classifyToolFailure({ result, structuredContent })
  const failure = { sessionId: host.modeSessionId, toolName, toolUseId, bucket, platform: process.platform }
  host.debug(`__TOOL_FAILURE_BUCKET__${JSON.stringify(failure)}`)
}
