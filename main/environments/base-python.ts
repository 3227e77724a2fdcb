import { spawn, spawnSync } from 'node:child_process'
import { existsSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import {
  below,
  firstSet,
  inferPackagedMode,
  type Place,
  platformOf,
  resolveAppRoot,
  resolveBundledActuatorPythonPath,
  resolveResourcesBase,
  resolveResourcesPath,
  type ScriptRuntimeContext,
} from './bundled-interpreters'
import { findOnPath } from './path-lists'

const VERSION_CHECK_TIMEOUT_MS = 5_000
const VERSION_CHECK = ['-c', 'import sys; sys.exit(0 if sys.version_info >= (3, 10) else 1)']
const MAX_PARENTS = 10

/** The interpreter that virtual environments are made from: the one brought along, else the system's. */
export const resolveBasePythonPath: Place = (ctx = {}, baseEnv = process.env) =>
  resolveBundledPythonPath(ctx, baseEnv) ?? resolveSystemPythonPath(baseEnv)

export const resolveBundledPythonPath: Place = (ctx = {}, baseEnv = process.env) => {
  const named = firstSet(baseEnv, 'DRELLIS_PYTHON_BASE', 'KORVANE_PYTHON_BASE')
  if (named && existsSync(named)) return resolve(named)
  const actuatorPython = resolveBundledActuatorPythonPath(ctx, baseEnv)
  if (actuatorPython) return actuatorPython

  const resources = resolveResourcesPath(ctx, baseEnv)
  const base = resolveResourcesBase(ctx, baseEnv)
  const appRoot = resolveAppRoot(ctx, baseEnv)
  const shipped = [below(resources, 'engine/python'), below(resources, 'app/resources/engine/python')]
  const repository = [
    below(base, 'engine/python'),
    below(base, 'resources/engine/python'),
    below(appRoot, 'resources/engine/python'),
    below(appRoot, 'engine/python'),
  ]
  if (inferPackagedMode(ctx, baseEnv)) return firstInterpreter([...shipped, ...repository], ctx)
  // Folders around the program belong to the developer. Those around an installed program may belong to anybody.
  const workingFolder = [resolve('resources/engine/python'), resolve('engine/python')]
  return firstInterpreter([...repository, ...workingFolder, ...shipped], ctx) ?? searchUpwards(appRoot, ctx)
}

function firstInterpreter(folders: readonly (string | undefined)[], ctx: ScriptRuntimeContext): string | undefined {
  const names =
    platformOf(ctx) === 'win32'
      ? ['python.exe', 'python', 'Scripts/python.exe', 'bin/python3', 'bin/python']
      : ['bin/python3', 'bin/python', 'python3', 'python']
  return folders.flatMap(folder => (folder ? names.map(name => join(folder, name)) : [])).find(path => existsSync(path))
}

function searchUpwards(appRoot: string | undefined, ctx: ScriptRuntimeContext): string | undefined {
  if (!appRoot) return undefined
  const parents = [appRoot]
  for (let i = 0; i < MAX_PARENTS; i++) parents.push(dirname(parents[i] ?? appRoot))
  const names = platformOf(ctx) === 'win32' ? ['python.exe', 'python'] : ['bin/python3', 'bin/python']
  return ['resources/engine/python', 'engine/python']
    .flatMap(folder => names.flatMap(name => parents.map(parent => join(parent, folder, name))))
    .find(path => existsSync(path))
}

/** The first Python of version 3.10 or later on the search path. */
export function resolveSystemPythonPath(baseEnv: NodeJS.ProcessEnv = process.env): string | undefined {
  return findSystemPythons(baseEnv).find(
    python => knownAnswer(python) ?? remember(python, spawnSync(python, VERSION_CHECK, checkOptions(baseEnv)).status),
  )
}

/** Asks the interpreters in the background, so that nobody who looks for one afterwards has to wait for the answer. */
export async function prepareBasePython(baseEnv: NodeJS.ProcessEnv): Promise<void> {
  if (resolveBundledPythonPath({}, baseEnv)) return
  for (const python of findSystemPythons(baseEnv)) {
    if (knownAnswer(python) ?? remember(python, await askVersion(python, baseEnv))) return
  }
}

const findSystemPythons = (baseEnv: NodeJS.ProcessEnv): string[] =>
  (process.platform === 'win32' ? ['python.exe', 'python3.exe'] : ['python3', 'python']).flatMap(name =>
    findOnPath(name, baseEnv),
  )

const checkOptions = (env: NodeJS.ProcessEnv) =>
  ({ env, timeout: VERSION_CHECK_TIMEOUT_MS, windowsHide: true, stdio: 'ignore' }) as const

const askVersion = (python: string, env: NodeJS.ProcessEnv): Promise<number | null> =>
  new Promise(resolve => {
    const child = spawn(python, VERSION_CHECK, checkOptions(env))
    child.once('error', () => resolve(null))
    child.once('exit', resolve)
  })

// Asking an interpreter blocks for some 100 ms, and every new agent backend needs the answer.
const answers = new Map<string, boolean>()

/** Another version in the same place is another file. */
const fileKey = (python: string) => `${python}:${statSync(python, { throwIfNoEntry: false })?.mtimeMs}`

const knownAnswer = (python: string): boolean | undefined => answers.get(fileKey(python))

/** An interpreter that was too slow or did not start gave no answer. */
function remember(python: string, exitCode: number | null): boolean {
  if (exitCode !== null) answers.set(fileKey(python), exitCode === 0)
  return exitCode === 0
}
