/*
 * Picks from a shell tool's structured report the fields that are fit for a trace. The report is
 * unknown data, so its nested parts are first turned into records, and then each value passes a
 * check of its own form. What fails a check becomes undefined and is left out, so one bad field
 * doesn't cost the others.
 */
import { isRecord } from '../../../common/is-record'
import {
  exitCode,
  flag,
  identifier,
  nonNegativeInteger,
  nonNegativeNumber,
  oneOf,
  type TraceFields,
  withoutAbsent,
} from './trace-values'

/** What the shell for file resources reports of a run. */
export function extractShellExecutionTraceDetails(structuredContent: unknown): TraceFields {
  if (!isRecord(structuredContent)) return {}
  const { resource, diagnostics, error, result } = mapRecords(structuredContent)
  const probe = recordOf(diagnostics.probe)
  const executor = oneOf(diagnostics.executor, 'native_text', 'skill', 'inline')
  // Skill fields count only for a skill run and the script hash only for an inline one, even if
  // the diagnostics carry both.
  const isSkill = executor === 'skill'
  // An exit code of null is kept as a value. Zero attempts are dropped like an absent count.
  return withoutAbsent({
    operationId: identifier(structuredContent.operationId),
    resourceId: identifier(resource.id),
    revision: identifier(resource.revision),
    mediaKind: identifier(resource.mediaKind),
    route: oneOf(diagnostics.route, 'allow', 'reject'),
    answerSource: oneOf(
      structuredContent.answerSource ?? diagnostics.answerSource,
      'resource_ref',
      'complete_native',
      'text_preview',
      'shell',
    ),
    executor,
    attempts: nonNegativeInteger(diagnostics.attempts) || undefined,
    durationMs: nonNegativeNumber(diagnostics.durationMs),
    probeStatus: oneOf(probe.status, 'ready', 'unavailable'),
    probeCacheHit: flag(probe.cacheHit),
    probeDurationMs: nonNegativeNumber(probe.durationMs),
    skillSlug: isSkill ? identifier(diagnostics.skillSlug) : undefined,
    skillSource: isSkill ? oneOf(diagnostics.skillSource, 'builtin', 'global', 'workspace', 'project') : undefined,
    inlineScriptHash: executor === 'inline' ? matching(diagnostics.inlineScriptHash, /^[0-9a-f]{16,64}$/) : undefined,
    executionBackend: identifier(diagnostics.executionBackend),
    executionDurationMs: nonNegativeNumber(diagnostics.executionDurationMs),
    exitCode: exitCode(diagnostics.exitCode),
    timedOut: flag(diagnostics.timedOut),
    derivedResourceId: derivedResourceId(diagnostics.derivedResourceId, result),
    inlineBytes: nonNegativeInteger(diagnostics.inlineBytes),
    outputBytes: nonNegativeInteger(diagnostics.outputBytes),
    errorCode: matching(error.code, /^FILE_[A-Z0-9_]+$/),
    errorStage: oneOf(error.stage, 'validate', 'authorize', 'prepare', 'execute', 'output', 'finalize'),
    nextAction: oneOf(error.nextAction, 'retry_with_new_operation', 'change_script', 'use_skill', 'ask_user', 'stop'),
  })
}

/** The diagnostics may only name the resource that the result really holds. */
function derivedResourceId(named: unknown, result: TraceFields): string | undefined {
  const id = result.kind === 'resource' ? identifier(recordOf(result.resource).id) : undefined
  const namedId = identifier(named)
  // If the result holds file-2, naming file-2 or nothing valid gives file-2, and naming file-3
  // gives undefined.
  return namedId === undefined || namedId === id ? id : undefined
}

const mapRecords = ({ resource, diagnostics, error, result }: TraceFields) => ({
  resource: recordOf(resource),
  diagnostics: recordOf(diagnostics),
  error: recordOf(error),
  result: recordOf(result),
})

/**
 * The empty record lets the callers read properties of null or a string without a throw.
 */
const recordOf = (value: unknown): TraceFields => (isRecord(value) ? value : {})

/**
 * The pattern must bring its own ^ and $, or a string that merely contains a match would pass
 * whole.
 */
const matching = (value: unknown, pattern: RegExp): string | undefined =>
  typeof value === 'string' && pattern.test(value) ? value : undefined
