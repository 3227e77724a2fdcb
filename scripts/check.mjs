// `npm test`: everything that continuous integration checks. Types, format and lint run side by side, then the tests.
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from './build.mjs'

const root = resolve(dirname(fileURLToPath(import.meta.url)), '..')
const bin = name => join(root, 'node_modules/.bin', name)

/**
 * Resolves whatever the exit code, so one failed check doesn't keep the others from being
 * reported. A child ended by a signal has a null code, which counts as 1.
 */
const run = (name, args, quiet) =>
  new Promise(done => {
    const child = spawn(bin(name), args, {
      cwd: root,
      stdio: quiet ? 'pipe' : 'inherit',
      shell: process.platform === 'win32',
    })
    // Stays empty without `quiet`: the child then writes to the terminal itself and has no streams
    // here.
    let output = ''
    child.stdout?.on('data', chunk => (output += chunk))
    child.stderr?.on('data', chunk => (output += chunk))
    child.on('exit', code => done({ title: `${name} ${args.join(' ')}`, code: code ?? 1, output }))
  })

const results = await Promise.all([
  run('tsc', ['-p', 'tsconfig.common.json'], true),
  run('tsc', ['-p', 'tsconfig.main.json'], true),
  run('tsc', ['-p', 'tsconfig.pages.json'], true),
  run('biome', ['ci', '.'], true),
])
for (const { title, code, output } of results)
  console.log(`${code === 0 ? 'ok    ' : 'FAILED'} ${title}${code === 0 ? '' : `\n${output}`}`)

// The flag must come after the build, because `build()` returns at once when it is set. Vitest
// inherits it, so tests that call `build()` replace nothing.
await build()
process.env.KORVANE_IS_BUILT = '1'

const folder = mkdtempSync(join(tmpdir(), 'korvane-test-'))
const report = join(folder, 'report.json')
const tests = await run('vitest', [
  'run',
  '--reporter=default',
  '--reporter=json',
  `--outputFile.json=${report}`,
  ...process.argv.slice(2),
])
try {
  // A file that breaks while loading may count no failed test. With 0 failed tests, 2 failed
  // suites and exit code 1, this prints "2 failed".
  const { numPassedTests, numFailedTests, numFailedTestSuites } = JSON.parse(readFileSync(report, 'utf8'))
  console.log(
    `${numPassedTests} passed, ${Math.max(numFailedTests, tests.code === 0 ? 0 : numFailedTestSuites, 0)} failed`,
  )
} finally {
  rmSync(folder, { recursive: true, force: true })
}
process.exit(results.some(({ code }) => code !== 0) || tests.code !== 0 ? 1 : 0)
