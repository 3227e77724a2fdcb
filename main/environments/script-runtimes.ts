/*
 * Chooses the interpreter for a script and prepares the environment it runs in. For each language
 * there is a chain of places to look, and the first that yields a command wins; if none does, the
 * error says what to configure. Whether the program is packaged changes the chain: variables are
 * then checked strictly and the search path is left out. The environment is made separately and
 * creates its folders on disk as it goes.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { isAbsolute, join, resolve } from 'node:path'
import { commandEnvironment } from '../../platform/child-environment'
import {
  firstSet,
  inferPackagedMode,
  resolveBundledActuatorPythonPath,
  resolveBundledBun,
  resolveBundledNode,
  resolveBundledUv,
  type ScriptRuntimeContext,
} from './bundled-interpreters'
import { findOnPath } from './path-lists'

export type { ScriptRuntimeContext }

export type ScriptLanguage = 'python3' | 'node' | 'bun'

export interface ScriptRuntime {
  /**
   * A bare name such as `python3` is possible when it comes from a variable in a development
   * build. Otherwise a variable's value is resolved to a full path in a packaged program.
   */
  command: string
  /** Stands before the script's own arguments. */
  argsPrefix: string[]
  source: 'env' | 'bundled' | 'path'
}

/**
 * With these, uv stands in for Python: the full command begins with `uv run --python 3.12`.
 */
const UV_PREFIX = ['run', '--python', '3.12']

const MISSING_RUNTIME: Record<ScriptLanguage, { packaged: string; development: string }> = {
  python3: {
    packaged: 'Python runtime unavailable in packaged app: Python/uv was not found in env or bundled resources.',
    development:
      'Python runtime unavailable: Python/uv was not found. Configure DRELLIS_PYTHON, KORVANE_PYTHON, DRELLIS_UV, or install uv on PATH.',
  },
  node: {
    packaged: 'Node runtime unavailable in packaged app: node was not found in env or bundled resources.',
    development: 'Node runtime unavailable: configure DRELLIS_NODE or install node on PATH.',
  },
  bun: {
    packaged: 'Bun runtime unavailable in packaged app: bun was not found in env or bundled resources.',
    development: 'Bun runtime unavailable: configure DRELLIS_BUN or install bun on PATH.',
  },
}

/**
 * The interpreter for scripts of a language: named by a variable, else brought along by the program, else, in a
 * development build, found on the search path.
 */
export function resolveScriptRuntime(
  language: ScriptLanguage,
  ctx: ScriptRuntimeContext = {},
  baseEnv: NodeJS.ProcessEnv = process.env,
): ScriptRuntime {
  const isPackaged = inferPackagedMode(ctx, baseEnv)
  // A missing or empty command gives `undefined`, which lets the `??` chains below go on to the
  // next place. The prefix is copied, so that a caller who changes the result does not change
  // `UV_PREFIX` for everybody.
  const runtime = (source: ScriptRuntime['source'], command: string | undefined, argsPrefix: string[] = []) =>
    command ? { command, argsPrefix: [...argsPrefix], source } : undefined
  const named = (label: string, names: string[], argsPrefix?: string[]) => {
    const command = firstSet(baseEnv, ...names)
    // In a packaged program a variable with a bad value throws here and ends the search. It does
    // not fall through to the shipped interpreter, so the mistake becomes visible.
    return runtime('env', command && isPackaged ? validatePackagedEnvRuntime(command, label) : command, argsPrefix)
  }
  const onPath = (name: string, argsPrefix?: string[]) =>
    isPackaged ? undefined : runtime('path', findOnPath(name, baseEnv)[0], argsPrefix)

  // These are functions so that only the chain of the requested language runs. Otherwise a bad
  // Python variable would also break the search for Node. The shipped Python stands in its chain
  // twice: in front when the context prefers it, else after the variables.
  const candidates: Record<ScriptLanguage, () => ScriptRuntime | undefined> = {
    python3: () =>
      (ctx.preferBundledPython ? runtime('bundled', resolveBundledActuatorPythonPath(ctx, baseEnv)) : undefined) ??
      named('Python', ['DRELLIS_PYTHON', 'KORVANE_PYTHON']) ??
      named('Python/uv', ['DRELLIS_UV'], UV_PREFIX) ??
      runtime('bundled', resolveBundledActuatorPythonPath(ctx, baseEnv)) ??
      runtime('bundled', resolveBundledUv(ctx, baseEnv), UV_PREFIX) ??
      onPath('uv', UV_PREFIX),
    node: () =>
      named('Node', ['DRELLIS_NODE', 'KORVANE_NODE']) ??
      runtime('bundled', resolveBundledNode(ctx, baseEnv)) ??
      onPath('node'),
    bun: () => named('Bun', ['DRELLIS_BUN']) ?? runtime('bundled', resolveBundledBun(ctx, baseEnv)) ?? onPath('bun'),
  }
  const found = candidates[language]()
  if (!found) throw new Error(MISSING_RUNTIME[language][isPackaged ? 'packaged' : 'development'])
  return found
}

/** What a variable may name in a packaged program, where the search path is never asked. */
function validatePackagedEnvRuntime(command: string, label: string): string {
  // A bare name would need the search path and is refused. A relative path with a separator
  // passes, and `bin/python3` is then resolved against the working folder.
  if (!isAbsolute(command) && !/[/\\]/.test(command)) {
    throw new Error(
      `${label} runtime from env is not an absolute/bundled path (${command}). Packaged builds do not allow PATH-based runtime resolution. Configure an absolute DRELLIS_* path or ship a bundled runtime.`,
    )
  }
  const path = resolve(command)
  if (!existsSync(path)) {
    throw new Error(
      `${label} runtime from env does not exist: ${path}. Configure a valid absolute DRELLIS_* path or ship a bundled runtime.`,
    )
  }
  return path
}

/** The environment of a script, with temporary and cache folders below its data folder. */
export function createScriptRuntimeEnv(
  options: { language: ScriptLanguage; dataDir: string },
  baseEnv: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = commandEnvironment(baseEnv)
  // The path is made absolute because a script may run in another working folder. A folder that
  // exists already is no error, so scripts with the same data folder share it.
  const folder = (name: string) => {
    const path = join(resolve(options.dataDir), name)
    mkdirSync(path, { recursive: true })
    return path
  }
  const temporary = folder('.tmp')
  // Programs differ in which of the three names they read, so all get the same folder. Values from
  // the base environment are replaced.
  Object.assign(env, { TMPDIR: temporary, TMP: temporary, TEMP: temporary })
  if (options.language === 'python3') {
    env.UV_CACHE_DIR = folder('.uv-cache')
    env.XDG_CACHE_HOME = folder('.cache')
    // Python then writes its compiled files here and not beside the sources.
    env.PYTHONPYCACHEPREFIX = folder('.pycache')
  }
  return env
}
