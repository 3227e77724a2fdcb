/*
 * Reduces a failed tool result to an error code, a stage and a few checked values for the trace.
 * The most exact evidence is tried first: a structured failure, then a validation message, then a
 * FILE_ code in the text, then loose text patterns. A failure that fits none of them gets a
 * general code, and a success gives an empty record.
 */
import { extractStructuredToolFailure, type StructuredToolFailure } from '../../agent/events/tool-failure'
import { exitCode, flag, identifier, nonNegativeNumber, type TraceFields, withoutAbsent } from './trace-values'

const MAX_MISSING_MODULES = 32

/** Says in a trace why a tool failed. What the tool printed stays out of it. */
export function classifyToolResultError(result: string, isError: boolean, structuredContent?: unknown): TraceFields {
  if (!isError) return {}
  // The structured content wins; the text is examined for a structured failure only when the
  // content yields none.
  const failure = extractStructuredToolFailure(structuredContent) ?? extractStructuredToolFailure(result)
  if (failure) return describeStructuredFailure(failure)
  const validation = extractToolInputValidationTraceDetails(result)
  if (validation) return validation
  // Takes the first such word: "FILE_NOT_FOUND: a.txt" gives FILE_NOT_FOUND. It is tried before
  // the patterns, so it also wins in a text that says "timed out".
  const fileError = /\bFILE_[A-Z0-9_]+\b/.exec(result)?.[0]
  if (fileError) return { errorCode: fileError, errorStage: 'file-resource' }
  const known = TEXT_PATTERNS.find(([pattern]) => pattern.test(result))
  // The first element takes the place of the pattern, which the destructuring skips.
  const [, errorCode, errorStage] = known ?? ['', 'TOOL_EXECUTION_FAILED', 'runtime']
  return { errorCode, errorStage }
}

/** In the order in which they are tried. */
const TEXT_PATTERNS: readonly (readonly [pattern: RegExp, errorCode: string, errorStage: string])[] = [
  [/isolation backend|requires (?:network|filesystem) isolation/i, 'SCRIPT_ISOLATION_UNAVAILABLE', 'isolation'],
  [/timed out/i, 'SCRIPT_TIMEOUT', 'execution'],
  [/skill script/i, 'FILE_SKILL_SCRIPT_FAILED', 'skill'],
]

function describeStructuredFailure(failure: StructuredToolFailure): TraceFields {
  // Names that fail the identifier check are removed before the list is cut, so they don't use up
  // any of the 32 places.
  const { missingModules } = failure
  // Drops undefined but keeps null, so an exit code of null stays in the record.
  return withoutAbsent({
    errorCode: failure.code,
    errorStage: failure.stage,
    failureKind: identifier(failure.failureKind),
    exitCode: exitCode(failure.exitCode),
    timedOut: flag(failure.timedOut),
    durationMs: nonNegativeNumber(failure.durationMs),
    executionBackend: identifier(failure.executionBackend),
    runtimeSource: identifier(failure.runtimeSource),
    networkIsolation: identifier(failure.networkIsolation),
    filesystemIsolation: identifier(failure.filesystemIsolation),
    missingModules: Array.isArray(missingModules)
      ? missingModules.filter(name => identifier(name) !== undefined).slice(0, MAX_MISSING_MODULES)
      : undefined,
    stdoutTruncated: flag(failure.stdoutTruncated),
    stderrTruncated: flag(failure.stderrTruncated),
  })
}

/** The model called the tool with arguments that it doesn't take. */
export function extractToolInputValidationTraceDetails(result: string): TraceFields | undefined {
  if (!/input validation error:\s*invalid arguments for tool/i.test(result)) return undefined
  // Only quoted parts of the path count: ["edits", 0, "text"] becomes "edits.text". Without a path
  // there are no names, and the field is left out.
  const path = /"path"\s*:\s*\[([^\]]*)\]/.exec(result)?.[1] ?? ''
  const names = [...path.matchAll(/"([^"]+)"/g)].map(([, name]) => name)
  return withoutAbsent({
    errorCode: 'TOOL_INPUT_VALIDATION_FAILED',
    errorStage: 'validate',
    validationIssueCode: /"code"\s*:\s*"([A-Za-z_]+)"/.exec(result)?.[1],
    validationField: names.join('.') || undefined,
  })
}
