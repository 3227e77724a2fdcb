/*
 * Starts an interpreter with a short inline program that looks up the required modules, and turns
 * its exit code and output into `ready` or `unavailable`. The program prints `ok` and exits with
 * 0, or prints the missing names as JSON and exits with 1. A call first looks for a stored answer
 * in `probeCache`, which all callers in the process share, and launches when there is none or it
 * has expired. A launch that can't start becomes a result like any other, so callers read the
 * status instead of catching an error.
 */
import { statSync } from 'node:fs'
import { basename, isAbsolute, parse } from 'node:path'
import { z } from 'zod'
import { commandEnvironment } from '../../platform/child-environment'
import { executeScriptProcess } from './script-process'
import type { ScriptLanguage, ScriptRuntime } from './script-runtimes'

const DEFAULT_PROBE_TIMEOUT_MS = 3_000
const DEFAULT_PROBE_TTL_MS = 5 * 60_000
/**
 * Missing names that make the JSON longer than this are cut off. It then no longer parses, and the
 * error gives the exit code instead of the names.
 */
const MAX_PROBE_OUTPUT_CHARS = 512

const PYTHON_MODULE = /^[A-Za-z_][\w.]*$/
const NODE_MODULE = /^[A-Za-z_][\w./-]*$/

export interface RuntimeProbeInput {
  language: ScriptLanguage
  runtime: ScriptRuntime
  env: NodeJS.ProcessEnv
  requiredModules?: readonly string[]
  timeoutMs?: number
  ttlMs?: number
  /** The clock, in milliseconds. */
  now?: () => number
}

export interface RuntimeProbeResult {
  status: 'ready' | 'unavailable'
  durationMs: number
  error?: string
  missingModules?: string[]
  cacheHit: boolean
}

/**
 * `cacheHit` belongs to the single call, so it is added on the way out and not stored.
 */
type StoredResult = Omit<RuntimeProbeResult, 'cacheHit'>

const probeCache = new Map<string, { expiresAt: number; result: StoredResult }>()

/** Whether an interpreter starts and finds its modules. The answer holds for a while, also when it is no. */
export async function probeScriptRuntime(input: RuntimeProbeInput): Promise<RuntimeProbeResult> {
  const now = input.now ?? Date.now
  // Order and duplicates must not make a new key: `['b', 'a', 'b']` and `['a', 'b']` both become
  // `['a', 'b']`. Without required modules the list is empty and the probe tests the start alone.
  const modules = [...new Set(input.requiredModules)].sort()
  const key = runtimeProbeCacheKey(input.language, input.runtime, modules)
  const stored = probeCache.get(key)
  if (stored && stored.expiresAt > now()) return { ...stored.result, cacheHit: true }

  const result = await launch(input, modules)
  // The clock is read again here, so the lifetime counts from the end of the launch and not from
  // its start.
  probeCache.set(key, { expiresAt: now() + (input.ttlMs ?? DEFAULT_PROBE_TTL_MS), result })
  return { ...result, cacheHit: false }
}

async function launch(input: RuntimeProbeInput, modules: readonly string[]): Promise<StoredResult> {
  const run = await executeScriptProcess({
    command: input.runtime.command,
    args: buildRuntimeProbeArgs(input.language, input.runtime, modules),
    // No sandbox confines this, and interpreters load modules from their working folder and their caches.
    cwd: parse(process.execPath).root,
    env: commandEnvironment(input.env),
    timeoutMs: input.timeoutMs ?? DEFAULT_PROBE_TIMEOUT_MS,
    maxCaptureChars: MAX_PROBE_OUTPUT_CHARS,
  }).catch(() => undefined)
  if (!run) return { status: 'unavailable', durationMs: 0, error: 'Runtime launch probe could not start.' }

  const { durationMs } = run
  const missingModules = parseMissingModules(run.stdout)
  const missing = missingModules.length > 0 ? { missingModules } : {}
  // The exit code decides, not the text: an interpreter that prints nothing and exits with 0 is
  // ready.
  if (run.code === 0 && !run.timedOut) return { status: 'ready', durationMs, ...missing }
  const error = run.timedOut
    ? 'Runtime launch probe timed out.'
    : missingModules.length > 0
      ? `Runtime dependencies are unavailable: ${missingModules.join(', ')}.`
      : `Runtime launch probe exited with code ${run.code}.`
  return { status: 'unavailable', durationMs, error, ...missing }
}

export function buildRuntimeProbeArgs(
  language: ScriptLanguage,
  runtime: ScriptRuntime,
  requiredModules: readonly string[],
): string[] {
  if (language !== 'python3') {
    // A JSON array of strings is also a JavaScript literal, so the names enter the program as
    // data. Names that don't fit the pattern are not looked up.
    const names = JSON.stringify(requiredModules.filter(name => NODE_MODULE.test(name)))
    const program = [
      `const missingModules = ${names}.filter(name => { try { require.resolve(name) } catch { return true } })`,
      'process.stdout.write(missingModules.length ? JSON.stringify({ missingModules }) : "ok")',
      'process.exitCode = missingModules.length ? 1 : 0',
    ]
    return [...runtime.argsPrefix, '-e', program.join('; ')]
  }
  const names = JSON.stringify(requiredModules.filter(name => PYTHON_MODULE.test(name)))
  // A module inside a missing package has to be asked for from the outside in: find_spec imports the package.
  const isFound =
    'all(importlib.util.find_spec(".".join(n.split(".")[:i + 1])) is not None for i in range(len(n.split("."))))'
  // For `no_such.module` the range gives `no_such` first, and `all` stops at its `None`. Asking
  // for the full name at once would raise an error, and the program would end without its list.
  const program = [
    'import importlib.util, json, sys',
    `missing = [n for n in ${names} if not ${isFound}]`,
    'sys.stdout.write(json.dumps({"missingModules": missing}) if missing else "ok")',
    'sys.exit(1 if missing else 0)',
  ]
  // uv is not Python itself. It needs the program to run, as in `uv run --python 3.12 python -c
  // …`.
  const isUv = /^uv(\.exe)?$/i.test(basename(runtime.command))
  return [...runtime.argsPrefix, ...(isUv ? ['python'] : []), '-c', program.join('; ')]
}

/** Names the interpreter's file with its size and time, so that a replaced interpreter is probed anew. */
function runtimeProbeCacheKey(language: ScriptLanguage, runtime: ScriptRuntime, modules: readonly string[]): string {
  const file = isAbsolute(runtime.command) ? statSync(runtime.command, { throwIfNoEntry: false }) : undefined
  const fileState = file ? `${file.size}:${file.mtimeMs}` : 'unresolved'
  // A NUL can't occur in a path or an argument, so neighbouring parts can't run together into the
  // key of another runtime.
  return [language, runtime.command, ...runtime.argsPrefix, fileState, ...modules].join('\0')
}

const probeOutput = z.object({ missingModules: z.array(z.unknown()) })

function parseMissingModules(stdout: string): string[] {
  try {
    const { missingModules } = probeOutput.parse(JSON.parse(stdout))
    // One pattern serves both languages, since every name that fits the Python pattern fits this
    // one too. A plain `ok` is no JSON and ends in the catch, as an empty list.
    return missingModules.filter((name): name is string => typeof name === 'string' && NODE_MODULE.test(name))
  } catch {
    return []
  }
}
