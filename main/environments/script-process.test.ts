/*
 * Runs real programs through `executeScriptProcess` and checks what they answer and which
 * processes are left afterwards. The scripts print the process number of a child they start, and
 * the tests look that number up with `ps`. Cases that leave a child alive on purpose end it
 * themselves. The last test starts nothing: it compares the command lines built for Windows and
 * for other systems.
 */
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { expect, it, onTestFinished, vi } from 'vitest'
import { executeScriptProcess, type ScriptProcessRequest } from './script-process'
import { commandLine } from './windows-batch'

/**
 * The request is spread last, so a test can replace any of the defaults, also the command and its
 * arguments.
 */
const run = (program: string, request: Partial<ScriptProcessRequest> = {}) =>
  executeScriptProcess({
    command: process.execPath,
    args: ['-e', program],
    cwd: tmpdir(),
    env: { PATH: process.env.PATH },
    timeoutMs: 20_000,
    maxCaptureChars: 1_000,
    ...request,
  })

/** By a shell, which has started its child long before the time is over. */
async function runUntilItsTime(script: string) {
  // With a socket as its input, Bash takes itself for a remote shell and would read the user's own start-up file.
  const result = await run('', { command: 'bash', args: ['--norc', '-c', script], timeoutMs: 3_000 })
  // The output must be the child's number and nothing else, because the tests turn it into a
  // number for `ps` and `process.kill`.
  expect(result.stdout).toMatch(/^\d+\n$/)
  return result
}

/** A process that has ended can stay in the table for a while, as "Z". */
const isAlive = (pid: number) => /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', String(pid)]).stdout.toString())

it('gives the program its input and answers with what it says', async () => {
  // The exit hangs on the `end` event, so code 3 also proves that the input was closed after the
  // text.
  const program = 'process.stdin.on("data", d => console.error("got " + d)).on("end", () => process.exit(3))'
  expect(await run(program, { stdin: '你好' })).toMatchObject({ stderr: 'got 你好\n', code: 3, timedOut: false })
})

it('reads on after the limit, so that the program comes to its end', async () => {
  // Three million characters are more than a pipe holds. If reading stopped after five, the
  // program would be stuck writing and end by time-out with the code `null`.
  const { stdout, code } = await run('process.stdout.write("x".repeat(3_000_000))', { maxCaptureChars: 5 })
  expect({ stdout, code }).toEqual({ stdout: 'xxxxx', code: 0 })
})

it('survives a program that does not read its input', async () => {
  // Much of the input is still unwritten when the program closes its end. The write error that
  // follows must not fail the run.
  expect(await run('process.stdin.destroy()', { stdin: 'x'.repeat(1_000_000) })).toMatchObject({ code: 0 })
})

it('fails when the program is not there', async () => {
  await expect(run('', { command: '/no/such/program' })).rejects.toThrow('ENOENT')
})

it('ends a program after its time together with its children', async () => {
  // Without job control the `sleep` stays in the shell's process group, so one signal to the group
  // reaches both. `wait` keeps the shell there until the time is over.
  const result = await runUntilItsTime('sleep 600 & echo $!; wait')
  expect(result).toMatchObject({ code: null, timedOut: true })
  await expect.poll(() => isAlive(Number(result.stdout))).toBe(false)
})

it('does not wait for a process that went its own way and holds the output open', async () => {
  // With job control the child gets a group of its own.
  const result = await runUntilItsTime('set -m; sleep 600 & echo $!; wait')
  expect(result.timedOut).toBe(true)
  // The `sleep` would hold the output open for 600 seconds. An answer within 30 shows that the run
  // did not wait for the pipes to close.
  expect(result.durationMs).toBeLessThan(30_000)
  process.kill(Number(result.stdout))
})

it.each([false, true])('answers when the program ends and leaves a child (ending it: %s)', async endsChildren => {
  const result = await run('', {
    command: 'sh',
    args: ['-c', 'sleep 600 & echo $!; exit 3'],
    endsChildren,
  })
  expect(result).toMatchObject({ code: 3, timedOut: false })
  // The shell is gone by now, but its group still exists through the `sleep`, and that is how
  // `endsChildren` can reach it.
  await expect.poll(() => isAlive(Number(result.stdout))).toBe(!endsChildren)
  if (!endsChildren) process.kill(Number(result.stdout))
})

it.each(['stop', 'kill'])('leaves nothing running after a %s of its starter', async end => {
  const cwd = mkdtempSync(join(tmpdir(), 'korvane-script-'))
  onTestFinished(() => rmSync(cwd, { recursive: true }))
  // The starter has to be a process of its own, since one case kills it. The number is written to
  // `new` and then renamed, so `pid` is complete as soon as it exists.
  const source = `import { executeScriptProcess } from ${JSON.stringify(join(import.meta.dirname, 'script-process'))}
    const stop = new AbortController()
    process.stdin.on('data', () => stop.abort())
    const args = ['-c', 'sleep 600 & echo $! > new; mv new pid; wait']
    executeScriptProcess({ command: 'sh', args, env: process.env, timeoutMs: 600_000, signal: stop.signal }).catch(() => {})`
  const [input, file] = [join(cwd, 'starter.ts'), join(cwd, 'dist/starter.mjs')]
  writeFileSync(input, source)
  // Node gets a bundle in plain JavaScript, with the imported TypeScript modules built in.
  await build({ root: cwd, configFile: false, logLevel: 'silent', build: { ssr: input } })
  // The request in the starter names no folder, so its shell inherits this one and leaves `pid`
  // here.
  const starter = spawn(process.execPath, [file], { cwd })
  onTestFinished(() => void starter.kill())
  await vi.waitUntil(() => existsSync(join(cwd, 'pid')))
  // After a stop the starter lives on, so the abort alone must end the child. After SIGKILL no
  // handler of the starter runs, and the watching shell has to do it.
  if (end === 'stop') starter.stdin.write('stop')
  else starter.kill('SIGKILL')
  await expect.poll(() => isAlive(Number(readFileSync(join(cwd, 'pid'), 'utf8')))).toBe(false)
})

it('lets the shell start batch files on Windows only, and hides every argument from it', () => {
  const args = ['a&b', 'say "hi"', 'C:\\x\\']
  expect(commandLine('/bin/tool.cmd', args, 'linux')).toEqual({ command: '/bin/tool.cmd', args, verbatim: false })
  expect(commandLine('C:\\node.exe', args, 'win32').args).toBe(args)
  // `"a&b"` becomes `^"a^&b^"` in the first round of escaping and `^^^"a^^^&b^^^"` in the second.
  // The command is escaped once. The backslash at the end of `C:\x\` is doubled so that it does
  // not swallow the closing quotation mark.
  expect(commandLine('C:\\tool.CMD', args, 'win32').args.at(-1)).toBe(
    '"C:\\tool.CMD ^^^"a^^^&b^^^" ^^^"say^^^ \\^^^"hi\\^^^"^^^" ^^^"C:\\x\\\\^^^""',
  )
})
