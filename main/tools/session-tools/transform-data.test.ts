/*
 * Runs real Node scripts through handleTransformData in a temporary folder tree and checks what
 * they can read, what they leave behind and what the model is told. Only the time limit is
 * replaced. The beforeEach hook builds the tree and a context that points into it; run puts a
 * prelude before the script and returns the text and the error flag. The first group is about
 * running scripts, the second about paths refused beforehand.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { ScriptProcessRequest } from '../../environments/script-process'
import { getBashSandboxStatus } from '../../permissions/sandbox/status'
import type { SessionToolContext } from '../session-server/session-tool-context'
import { textOf, toolContextOfTest } from '../testing'
import { handleTransformData } from './transform-data'

/** Stands in for the half minute that a script has. */
let timeLimit: number | undefined

// Only requests with the handler's own limit of 30,000 ms are changed, so a process started with
// another limit keeps it. With timeLimit undefined the expression falls back to 30,000; with 300
// the script has 300 ms.
vi.mock(import('../../environments/script-process'), async importOriginal => {
  const original = await importOriginal()
  const executeScriptProcess = (request: ScriptProcessRequest) =>
    original.executeScriptProcess({
      ...request,
      timeoutMs: (request.timeoutMs === 30_000 && timeLimit) || request.timeoutMs,
    })
  return { ...original, executeScriptProcess }
})

let folder: string
let context: SessionToolContext
const at = (path: string) => join(folder, path)

beforeEach(() => {
  // Resolved, so that the only links in the paths are those that a test makes itself.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'korvane-transform-')))
  for (const name of ['session', 'runtime/data', 'runtime/skills', 'package/assets', 'workspace']) {
    mkdirSync(at(name), { recursive: true })
  }
  vi.stubEnv('KORVANE_RUNTIME_HOME', at('runtime'))
  // Only the package folder is named as a linked skill. DRELLIS_NODE is why the reports say that
  // the runtime's source is env.
  context = toolContextOfTest({
    workspacePath: at('workspace'),
    sessionPath: at('session'),
    skillsPath: at('runtime/skills'),
    skillFolders: [at('package')],
    workspaceDataPath: at('runtime/data'),
    workspaceOutputsPath: at('runtime/outputs'),
    runtimeEnv: { ...process.env, DRELLIS_NODE: process.execPath },
  })
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

/**
 * The handler passes the inputs first and the output last. Reversed, the arguments a, b, out give
 * output = out and inputs = b, a, so the inputs stand in backward order.
 */
const SCRIPT = `
const fs = require('node:fs')
const [output, ...inputs] = process.argv.slice(2).reverse()
`

const run = async (script: string, { inputFiles = [] as string[], outputFile = 'out.json' } = {}) => {
  const result = await handleTransformData(context, {
    language: 'node',
    script: SCRIPT + script,
    inputFiles,
    outputFile,
  })
  return { text: textOf(result), isError: result.isError }
}
/**
 * Reverses the contents once more, which restores the order in which the inputs were given.
 */
const COPY = 'fs.writeFileSync(output, inputs.map(file => fs.readFileSync(file, "utf8")).reverse().join("|"))'

describe('a script', () => {
  it('reads files of the session and of linked skills, and leaves one in the data folder', async () => {
    writeFileSync(at('session/a.csv'), 'session')
    writeFileSync(at('runtime/data/a.csv'), 'data')
    writeFileSync(at('package/assets/b.csv'), 'skill')
    symlinkSync(at('package'), at('runtime/skills/tables'))
    // A file a.csv lies in both the session and the data folder; the relative name has to find the
    // session's. The skill's file is reached once through its link and once by its absolute path.
    const inputFiles = ['a.csv', at('runtime/data/a.csv'), 'tables/assets/b.csv', at('package/assets/b.csv')]
    const { text } = await run(`${COPY}; console.log('x'.repeat(10_000))`, { inputFiles })
    expect(text).toContain(
      `Output written to: ${at('runtime/data/out.json')}\nRuntime: ${process.execPath} (source: env)\n\n`,
    )
    // Of the 10,000 characters printed only the first 500 are passed on.
    expect(text.endsWith(`\n\nStdout:\n${'x'.repeat(500)}`)).toBe(true)
    expect(readFileSync(at('runtime/data/out.json'), 'utf8')).toBe('session|data|skill|skill')
  })

  it('has no module run outside the sandbox that a command has left in the data folder', async () => {
    // Named like a module of Python's standard library, so an import of json that looks in the
    // data folder first would run it and leave the file 'escaped' behind.
    writeFileSync(at('runtime/data/json.py'), `open(${JSON.stringify(at('escaped'))}, "w")`)
    const withPython = { ...context, runtimeEnv: { ...context.runtimeEnv, DRELLIS_PYTHON: 'python3' } }
    const script = 'import sys; open(sys.argv[-1], "w")'
    const input = { language: 'python3' as const, script, inputFiles: [], outputFile: 'out.json' }
    await handleTransformData(withPython, input)
    expect(existsSync(at('escaped'))).toBe(false)
  })

  it('gets nothing through a link that a command has made beside the skills', async () => {
    writeFileSync(at('credentials.enc'), 'secret')
    // The link leads to the whole test folder, which is not among the skillFolders, unlike the
    // package that 'tables' points to.
    symlinkSync(folder, at('runtime/skills/planted'))
    const { text } = await run(COPY, { inputFiles: ['planted/credentials.enc'] })
    expect(text).toContain('input file not found')
    // Puts a literal path in place of the inputs, so the script itself tries to open the file
    // without the handler having seen the path. The missing output shows that the read failed.
    await run(COPY.replace('inputs', JSON.stringify([at('credentials.enc')])))
    expect(existsSync(at('runtime/data/out.json'))).toBe(false)
  })

  it('sees no secret of the program', async () => {
    const secrets = ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN', 'DASHSCOPE_API_KEY', 'LANGFUSE_SECRET_KEY']
    const runtimeEnv = { ...context.runtimeEnv, ...Object.fromEntries(secrets.map(name => [name, 'top-secret'])) }
    context = { ...context, runtimeEnv }
    await run('fs.writeFileSync(output, JSON.stringify(process.env))')
    const env = readFileSync(at('runtime/data/out.json'), 'utf8')
    // Shows that the script's environment really was written out; without this the check for the
    // secret could pass on an empty file.
    expect(env).toContain(at('runtime/data/.tmp'))
    expect(env).not.toContain('top-secret')
  })

  // Each script writes its own name, so a script file shared between the calls would show up as a
  // wrong number in one of the outputs.
  it('has a file of its own in parallel calls', async () => {
    const outputs = ['1', '2', '3', '4']
    await Promise.all(outputs.map(name => run(`fs.writeFileSync(output, '${name}')`, { outputFile: name })))
    expect(outputs.map(name => readFileSync(at(`runtime/data/${name}`), 'utf8'))).toEqual(outputs)
  })

  // Runs only where the sandbox is enforced, because nothing else keeps a script from these
  // folders.
  it.runIf(getBashSandboxStatus().status === 'enforced')('stays out of other folders', async () => {
    writeFileSync(at('runtime/private'), 'private')
    const attempts = [
      `fs.writeFileSync(${JSON.stringify(at('session/stray'))}, '')`,
      `fs.readFileSync(${JSON.stringify(at('runtime/private'))})`,
    ]
    const results = await Promise.all(attempts.map(attempt => run(attempt)))
    // Picks the system's error code out of the report. The word in the [ERROR] prefix has the
    // right shape but is followed by a bracket, not a colon, and is passed over. EROFS means that
    // the session can't be written to; ENOENT, that the private file isn't even visible.
    expect(results.map(({ text }) => /\bE[A-Z]{4,}\b(?=:)/.exec(text)?.[0])).toEqual(['EROFS', 'ENOENT'])
    expect(existsSync(at('session/stray'))).toBe(false)
  })

  it.each([
    ['console.error("no such column"); process.exit(3)', /^\[ERROR] Script failed \(exit code 3\):\nno such column/],
    ['console.log("done")', /^\[ERROR] Script completed but output file was not created: out.json\n\nStdout: done/],
  ])('that goes wrong is reported: %s', async (script, text) => {
    expect(await run(script)).toEqual({ text: expect.stringMatching(text), isError: true })
  })

  // The first file stays in place. The empty script leaves it untouched and has to fail; the third
  // writes the same content again and has to count, so comparing contents would not do.
  it('gets no credit for the file of an earlier call', async () => {
    const write = 'fs.writeFileSync(output, "same")'
    expect([await run(write), await run(''), await run(write)].map(({ isError }) => Boolean(isError))).toEqual([
      false,
      true,
      false,
    ])
  })

  it('that never ends is killed', async () => {
    // The script is stopped after 300 ms, yet the report says 30s, since that text is made from
    // the handler's constant.
    timeLimit = 300
    const { text } = await run('setInterval(() => {}, 60_000)')
    timeLimit = undefined
    expect(text).toMatch(/^\[ERROR] Script timed out after 30s and was killed\.\n/)
  })
})

describe('a path', () => {
  it.each(['inputs/a.csv', 'file_res_a1', 'file-resource://a', '/x/conversation/uploads/a.csv'])(
    'of a file resource is sent to its own tools: %s',
    async input => {
      // Removed beforehand, so that its absence at the end proves that the refusal came before the
      // handler created anything.
      rmSync(at('runtime/data'), { recursive: true })
      const { text } = await run(COPY, { inputFiles: [input] })
      expect(text).toContain('{"error":{"code":"FILE_RESOURCE_TOOL_REQUIRED","stage":"validate",')
      expect(existsSync(at('runtime/data'))).toBe(false)
    },
  )

  it.each([
    [{ inputFiles: ['none.csv'] }, 'input file not found: none.csv'],
    [{ inputFiles: ['../workspace/a.csv'] }, 'inputFile must be within the session cache'],
    [{ inputFiles: ['/etc/hostname'] }, 'inputFile must be within the session cache'],
    [{ outputFile: '../session/a.json' }, 'outputFile must be within the session-owned run data directory.'],
  ])('outside the session is refused: %j', async (paths, text) => {
    // The file exists, so the refusal of ../workspace/a.csv is about where it lies and not about a
    // missing file.
    writeFileSync(at('workspace/a.csv'), '')
    expect(await run(COPY, paths)).toEqual({ text: expect.stringContaining(`[ERROR] ${text}`), isError: true })
  })
})
