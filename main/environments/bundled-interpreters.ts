/*
 * Finds the interpreters and tools that ship with the program. Root folders come from the context,
 * then from environment variables and, for the resources, from the desktop shell. Each lookup for
 * a program joins these roots with relative paths, in order of preference, and takes the first
 * candidate that is a file. A root that is unknown stays undefined through the joins and is
 * skipped at the end, so callers need no checks of their own.
 */
import { statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { desktopShell } from '../../platform/desktop-shell/main'

/** Where the program runs. What is left out comes from the variables of the environment, then from this process. */
export interface ScriptRuntimeContext {
  platform?: string
  arch?: string
  isPackaged?: boolean
  resourcesPath?: string
  resourcesBasePath?: string
  appRootPath?: string
  preferBundledPython?: boolean
}

export type Place = (ctx?: ScriptRuntimeContext, baseEnv?: NodeJS.ProcessEnv) => string | undefined

/** The value of the first of these variables that holds something. */
export function firstSet(env: NodeJS.ProcessEnv, ...names: string[]): string | undefined {
  // An empty variable counts as unset, but "0" and "false" are texts that hold something and are
  // returned.
  return names.map(name => env[name]).find(Boolean)
}

export function inferPackagedMode(ctx: ScriptRuntimeContext = {}, baseEnv = process.env): boolean {
  // An explicit false in the context wins over the variable. Of the variable's values only "1" and
  // "true", in any case, mean packaged; "yes" does not.
  return ctx.isPackaged ?? /^(1|true)$/i.test(baseEnv.DRELLIS_IS_PACKAGED ?? '')
}

export const resolveResourcesPath: Place = (ctx = {}, baseEnv = process.env) =>
  absolute(ctx.resourcesPath || baseEnv.DRELLIS_RESOURCES_PATH || shellResourcesPath())

export const resolveResourcesBase: Place = (ctx = {}, baseEnv = process.env) => {
  // A named base is returned whether or not it exists, while the shell's app folder must be there.
  // The context's resourcesPath plays no part here.
  const named = ctx.resourcesBasePath || firstSet(baseEnv, 'DRELLIS_RESOURCES_BASE', 'DRELLIS_RESOURCES_PATH')
  if (named) return resolve(named)
  const app = below(shellResourcesPath(), 'app')
  return app && statSync(app, { throwIfNoEntry: false }) ? app : undefined
}

export const resolveAppRoot: Place = (ctx = {}, baseEnv = process.env) =>
  absolute(ctx.appRootPath || baseEnv.DRELLIS_APP_ROOT)

/** Such as "darwin-arm64": the folder of the programs that were built for this machine. */
export function getPlatformRuntimeDir(ctx: ScriptRuntimeContext = {}): string {
  const platform = platformOf(ctx)
  // Unknown systems fall back to linux and unknown processors to x64, so freebsd on ia32 gives
  // "linux-x64".
  const system = platform === 'darwin' || platform === 'win32' ? platform : 'linux'
  return `${system}-${(ctx.arch ?? process.arch) === 'arm64' ? 'arm64' : 'x64'}`
}

export const resolveBundledUv: Place = (ctx = {}, baseEnv = process.env) => {
  const file = join('resources/bin', getPlatformRuntimeDir(ctx), programFile('uv', ctx))
  return firstFile([
    below(resolveResourcesBase(ctx, baseEnv), file),
    below(resolveAppRoot(ctx, baseEnv), file),
    below(shellResourcesPath(), 'app', file),
  ])
}

/** The portable Python of the program that carries out apps. */
export const resolveBundledActuatorPythonPath: Place = (ctx = {}, baseEnv = process.env) => {
  const appRoot = resolveAppRoot(ctx, baseEnv)
  const roots = [
    resolveResourcesPath(ctx, baseEnv),
    resolveResourcesBase(ctx, baseEnv),
    below(appRoot, 'resources'),
    appRoot,
  ]
  // Names may be folders too: where "python" is a directory, the file test passes over it and
  // "python/bin/python3" can still match.
  const names =
    platformOf(ctx) === 'win32'
      ? ['python/python.exe', 'python.exe', 'python']
      : ['python3', 'python', 'python/bin/python3', 'python/bin/python', 'bin/python3', 'bin/python']
  // All names are tried below one root before the next root, so a poorer name in the resources
  // path beats the best name in the app root.
  return firstFile(roots.flatMap(root => names.map(name => below(root, 'actuator', getPlatformRuntimeDir(ctx), name))))
}

export const resolveBundledNode: Place = (ctx = {}, baseEnv = process.env) => {
  const node = programFile('node', ctx)
  const shipped = join('nodejs', getPlatformRuntimeDir(ctx), node)
  const base = resolveResourcesBase(ctx, baseEnv)
  const appRoot = resolveAppRoot(ctx, baseEnv)
  // Since the running executable closes the list, a result does not prove that a shipped Node was
  // found.
  return firstFile([
    below(resolveResourcesPath(ctx, baseEnv), shipped),
    below(base, 'resources', shipped),
    below(base, shipped),
    below(appRoot, 'resources', shipped),
    below(appRoot, shipped),
    below(base, 'vendor/node', node),
    below(appRoot, 'vendor/node', node),
    // The program itself runs on Node.
    process.execPath,
  ])
}

export const resolveBundledBun: Place = (ctx = {}, baseEnv = process.env) => {
  const file = join('vendor/bun', programFile('bun', ctx))
  return firstFile([below(resolveResourcesBase(ctx, baseEnv), file), below(resolveAppRoot(ctx, baseEnv), file)])
}

export const platformOf = (ctx: ScriptRuntimeContext): string => ctx.platform ?? process.platform

/** The path below a root that may be unknown. */
export function below(root: string | undefined, ...parts: string[]): string | undefined {
  return root === undefined ? undefined : join(root, ...parts)
}

const programFile = (name: string, ctx: ScriptRuntimeContext) => (platformOf(ctx) === 'win32' ? `${name}.exe` : name)
const absolute = (path: string | undefined) => (path ? resolve(path) : undefined)

function firstFile(candidates: readonly (string | undefined)[]): string | undefined {
  // Links are followed, and a missing path counts as no match. Other failures, such as denied
  // access, still throw and end the search.
  return candidates.find(path => path !== undefined && statSync(path, { throwIfNoEntry: false })?.isFile())
}

function shellResourcesPath(): string | undefined {
  try {
    return desktopShell().app.resourcesPath || undefined
  } catch {
    // Command-line tools use the interpreters without a desktop shell.
    return undefined
  }
}
