/*
 * Builds the agent program for tests and hands out the paths of two of its files. The build lies
 * in a cache folder named after the state of the sources, so unchanged sources lead later
 * processes to the same folder. Within a process both paths share one promise.
 */
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { bundleAgentProgram, INTERCEPTOR_FILE, PROGRAM_FILE } from '../bundle.mjs'

const root = resolve(import.meta.dirname, '../../..')
const SOURCES = [
  'common',
  'platform/agent-sdk',
  'platform/agent-program',
  'platform/journal',
  'platform/document-worker.ts',
  'platform/front-matter.ts',
  'platform/sha256.ts',
  'package-lock.json',
]
/**
 * One hour, 3,600,000 milliseconds.
 */
const KEPT_MS = 60 * 60_000

let built: Promise<string> | undefined

/** The real agent program, for `pathToClaudeCodeExecutable`. Built when its sources have changed. */
export const agentProgramPath = async (): Promise<string> => join(await buildFolder(), PROGRAM_FILE)

/** What the application has loaded before the program. */
export const agentInterceptorPath = async (): Promise<string> => join(await buildFolder(), INTERCEPTOR_FILE)

function buildFolder(): Promise<string> {
  // Keeping the promise and not its result lets calls during a build wait for that build. A
  // failure is kept too.
  built ??= findOrBuild()
  return built
}

async function findOrBuild(): Promise<string> {
  const cache = join(root, 'node_modules/.cache/agent-program')
  const folder = join(cache, stateOfSources())
  if (existsSync(folder)) return folder
  // Several test processes may build at once. The first to finish gives all of them their folder.
  const draft = `${folder}.${process.pid}`
  await bundleAgentProgram(draft)
  try {
    renameSync(draft, folder)
  } catch (error) {
    rmSync(draft, { recursive: true, force: true })
    // If the folder exists now, another process was faster, and its build has the same sources.
    // Otherwise the renaming failed for a reason of its own.
    if (!existsSync(folder)) throw error
  }
  removeOldBuilds(cache)
  return folder
}

function removeOldBuilds(cache: string): void {
  for (const name of readdirSync(cache)) {
    const path = join(cache, name)
    // An entry that another process has just removed gets the age 0 and is passed over.
    const age = Date.now() - (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? Date.now())
    if (age > KEPT_MS) rmSync(path, { recursive: true, force: true })
  }
}

/**
 * Takes path, size and time of change, not the content, so a file that was merely saved again
 * leads to a new build. Tests and `testing` folders don't count. The sorting keeps the result
 * independent of the order in which the folder is read.
 */
function stateOfSources(): string {
  const hash = createHash('sha1')
  const visit = (path: string) => {
    const info = statSync(path)
    if (!info.isDirectory()) hash.update(`${path}\0${info.size}\0${info.mtimeMs}\n`)
    else for (const name of readdirSync(path).sort()) if (!/\.test\.ts$|^testing$/.test(name)) visit(join(path, name))
  }
  for (const source of SOURCES) visit(join(root, source))
  return hash.digest('hex').slice(0, 16)
}
