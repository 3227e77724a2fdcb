/*
 * Decides which tool events leave a trace record and what such a record may contain. The two
 * checks let callers skip repetitions; the record itself is then built from the call's ids,
 * selected input fields and the details of a shell run or failure. Tools that are neither file nor
 * terminal tools are dropped at the start. Long or free-form input is reduced to lengths, hashes
 * and counts, and absent values are removed at the end.
 */
import { isRecord } from '../../../common/is-record'
import type { SessionMessage } from '../../../common/sessions/session-types'
import { shortLogHash } from '../../logging/log-hash'
import { traceOperation } from '../../logging/operation-trace'
import { isTerminal } from './tool-calls'
import { classifyToolTraceKind, isShellExecutionToolName } from './tool-names'
import { type TraceFields, withoutAbsent } from './trace-values'

/**
 * Apart from input, shellExecutionTrace and failure, the fields go into the record unchanged, so a
 * field added here shows up in the trace.
 */
export interface ToolOperation {
  sessionId: string
  workspaceId: string
  toolName: string
  toolUseId: string
  turnId?: string
  parentToolUseId?: string
  /** Of a start: whether the input was already whole. */
  input?: Record<string, unknown>
  inputPhase?: 'initial' | 'complete'
  /** Of a result. */
  resultChars?: number
  isError?: boolean
  resultChanged?: boolean
  shellExecutionTrace?: TraceFields
  /** Why the call failed. */
  failure?: TraceFields
}

/**
 * These are copied in full, without a check of type or length. A field that can hold contents or
 * commands belongs among the measured ones instead.
 */
const COPIED_FIELDS = [
  'description',
  'file_path',
  'path',
  'notebook_path',
  'pattern',
  'glob',
  'query',
  'operation',
  'resultFormat',
  'offset',
  'limit',
  'resourceId',
  'expectedRevision',
  'skillSlug',
  'scriptRelativePath',
  'executionId',
  'fileResourceExecutionId',
  'relativeOutputPath',
  'executionTier',
  'outputMode',
  'timeoutMs',
  'maxOutputBytes',
]

/** Whether this phase of the call still has to be traced, whatever the agent repeats. */
export const shouldTraceAgentToolEvent = (phase: 'start' | 'result', known: SessionMessage | undefined): boolean =>
  !known || (phase === 'result' && !isTerminal(known))

/** A shell command often arrives after its call has started. */
export const shouldTraceCompleteShellToolInput = (
  toolName: string,
  known: SessionMessage | undefined,
  input: Record<string, unknown>,
): boolean =>
  known !== undefined && isShellExecutionToolName(toolName) && !isEmpty(input) && isEmpty(known.toolInput ?? {})

/** Leaves a record of a call of a file or terminal tool; other tools have none. */
export function traceAgentToolOperation(phase: 'start' | 'result', operation: ToolOperation): void {
  const kind = classifyToolTraceKind(operation.toolName)
  if (!kind) return
  // The nested parts are split off so that they can be reduced or merged one level up instead of
  // being copied whole.
  const { input, shellExecutionTrace: shell = {}, failure = {}, ...call } = operation
  // Later entries win, so failure details override shell details of the same name. For the error
  // code and stage the order is reversed: if the shell reports its own code, it replaces a general
  // TOOL_EXECUTION_FAILED.
  const details = {
    ...call,
    input: pickToolInputTraceFields(input),
    ...shell,
    ...failure,
    errorCode: shell.errorCode ?? failure.errorCode,
    errorStage: shell.errorStage ?? failure.errorStage,
  }
  traceOperation(kind, `agent.tool.${phase}`, withoutAbsent(details))
}

/** What a call is about. Contents, commands and scripts show only their length and a hash. */
export function pickToolInputTraceFields(input: Record<string, unknown> = {}): TraceFields {
  // When executor is a text, language and script at the top level describe that executor and are
  // recorded under its names; otherwise they are recorded as the call's own.
  const { executor, language } = input
  const copied = Object.fromEntries(COPIED_FIELDS.map(field => [field, input[field]]))
  return withoutAbsent({
    ...copied,
    ...(typeof executor !== 'string' && { language, ...measured('script', input.script) }),
    ...measured('command', input.command),
    contentChars: lengthOf(input.content),
    editCount: countOf(input.edits),
    requiredModuleCount: countOf(input.requiredModules),
    packageCount: countOf(input.packages),
    inputFileCount: countOf(input.inputFiles),
    ...executorFields(input),
  })
}

function executorFields({ executor, ...input }: Record<string, unknown>): TraceFields {
  // The executor comes in two shapes. An object carries its own kind, query and script. A text is
  // the kind itself, and the rest is read from the input around it: executor "sql" with
  // nativeQuery "select 1" gives executorKind "sql" and executorQuery "select 1".
  const described = isRecord(executor) ? executor : { ...input, kind: executor, query: input.nativeQuery }
  if (typeof executor !== 'string' && !isRecord(executor)) return {}
  return {
    executorKind: textOf(described.kind),
    executorLanguage: textOf(described.language),
    executorQuery: textOf(described.query),
    executorSkillSlug: textOf(described.skillSlug),
    executorScriptRelativePath: textOf(described.scriptRelativePath),
    ...measured('executorScript', described.script),
  }
}

/**
 * Shows size and sameness without the text: the command "ls -la" gives commandChars 6 and a
 * commandHash.
 */
const measured = (name: string, value: unknown): TraceFields => ({
  [`${name}Chars`]: lengthOf(value),
  [`${name}Hash`]: shortLogHash(textOf(value)),
})

const textOf = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)
const lengthOf = (value: unknown): number | undefined => textOf(value)?.length
/**
 * A value that is no array gives undefined and so no field, while an empty array is recorded as 0.
 */
const countOf = (value: unknown): number | undefined => (Array.isArray(value) ? value.length : undefined)
const isEmpty = (input: Record<string, unknown>): boolean => Object.keys(input).length === 0
