/*
 * Runs the glob and grep tools on a small real folder tree, which is built anew as a git
 * repository before each test. File times, hidden names, ignore rules and a NUL byte in that tree
 * decide the expected answers. The Grep cases run once for each search program that the machine
 * has, with a PATH that leads to that program alone. The last cases change files or git settings
 * around a search, to see what must stay hidden or must not be started.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { findProgram } from '../find-program'
import { ToolTestBed } from '../testing/tool-context'
import { globTool } from './glob'
import { grepTool } from './grep'

/**
 * The order of the keys matters: the first file becomes the newest, and Glob is expected to list
 * from new to old. `f.bin` matches `find` too, but its NUL byte makes it binary, so it stands in
 * no expected answer.
 */
const FILES = {
  '.gitignore': 'dist/\n',
  'a.ts': 'one\nfind(me)\nthree\r\nfour\nFind(me)\n',
  'src/b.ts': 'find(me)',
  'src/deep/c.js': 'find(me)\nand\nmore',
  'dist/d.js': 'find(me)',
  'node_modules/m/e.js': 'find(me)',
  '.env': 'find(me)=secret',
  'f.bin': 'find(me)\0',
}

let bed: ToolTestBed
beforeEach(() => {
  // `.env` fits the glob `.*` and holds the word "secret", so a search that skipped this question
  // would show it.
  const refused = (path: string) => path.endsWith('.env')
  bed = new ToolTestBed({ readableFiles: async paths => paths.filter(path => !refused(path)) })
  Object.entries(FILES).forEach(([name, text], index) => {
    const path = join(bed.cwd, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
    // Later files are older.
    utimesSync(path, 1_000_000 - index, 1_000_000 - index)
  })
  // By default ripgrep heeds a `.gitignore` only inside a git repository; `dist` must be missing
  // from the plain searches.
  execFileSync('git', ['init', '-q'], { cwd: bed.cwd })
})
afterEach(() => bed.dispose())

/** Paths as the test writes them. */
const short = (text: string) => text.replaceAll(`${bed.cwd}/`, '')

describe('Glob', () => {
  it.each([
    ['*.ts', undefined, 'a.ts'],
    ['**/*.{ts,js}', undefined, 'a.ts\nsrc/b.ts\nsrc/deep/c.js\ndist/d.js'],
    ['**/*.js', 'node_modules', 'node_modules/m/e.js'],
    ['node_modules/**', undefined, 'node_modules/m/e.js'],
    ['.*', undefined, '.gitignore'],
    ['*.py', undefined, 'No files match *.py'],
    ['*', 'nowhere', '[failed] nowhere does not exist.'],
    ['*', 'a.ts', '[failed] a.ts is a file'],
  ])('%s in %s', async (pattern, path, found) => {
    const answer = short(await bed.run(globTool, { pattern, path }))
    expect(answer.slice(0, found.length)).toBe(found)
    // The line above compares only a beginning, as a failure may say more. This one makes sure
    // that no further line, such as an unexpected path, follows.
    expect(answer.includes('\n', found.length)).toBe(false)
  })

  it('takes an absolute pattern, and says when there is more', async () => {
    // One file too many: the 101 expected lines are 100 paths and the closing notice.
    for (let i = 0; i < 101; i++) writeFileSync(join(bed.cwd, `src/${i}.md`), '')
    const lines = (await bed.run(globTool, { pattern: `${bed.cwd}/src/*.md` })).split('\n')
    expect(lines).toHaveLength(101)
    expect(lines.at(-1)).toContain('There are more')
  })
})

// The search also works where ripgrep is missing, so such a machine tests only that road.
const roads = [
  ['with ripgrep', 'rg'],
  ['without', 'git'],
].filter(([, program = '']) => findProgram(program, process.env))

describe.each(roads)('Grep %s', (_name, program = '') => {
  const grep = async (input: Record<string, unknown>) => {
    const found = findProgram(program, process.env)
    if (!found) throw new Error(`${program} is not installed`)
    const folder = join(bed.root, 'bin')
    mkdirSync(folder, { recursive: true })
    // A test may search twice, and `symlinkSync` fails when the name is already taken.
    rmSync(join(folder, program), { force: true })
    symlinkSync(found, join(folder, program))
    bed.context.env = { PATH: folder }
    return short(await bed.run(grepTool, input))
  }

  it.each([
    [{ pattern: 'find\\(' }, 'a.ts\nsrc/b.ts\nsrc/deep/c.js'],
    [{ pattern: 'find\\(', glob: '*.ts' }, 'a.ts\nsrc/b.ts'],
    [{ pattern: 'find\\(', glob: 'src/*' }, 'src/b.ts'],
    [{ pattern: 'find\\(', path: 'dist' }, 'dist/d.js'],
    [{ pattern: 'find\\(', path: 'src/b.ts', output_mode: 'lines' }, 'src/b.ts\n1:find(me)'],
    [{ pattern: 'find', ignore_case: true, output_mode: 'count', glob: 'a.*' }, 'a.ts: 2'],
    [{ pattern: '^(three|one)$', output_mode: 'lines', context: 1 }, 'a.ts\n1:one\n2-find(me)\n3:three\n4-four'],
    [{ pattern: 'one|Find', output_mode: 'lines', context: 1 }, 'a.ts\n1:one\n2-find(me)\n--\n4-four\n5:Find(me)'],
    [{ pattern: 'me.*more', multiline: true, output_mode: 'lines' }, 'src/deep/c.js\n1:find(me)\n2:and\n3:more'],
    [{ pattern: 'find(?=\\(me)', glob: '*.js' }, 'src/deep/c.js'],
    [{ pattern: 'secret' }, 'Nothing in . matches secret.'],
  ])('%j', async (input, found) => {
    // `short` removes the folder only with a slash behind it, but the answer without matches names
    // the bare folder.
    expect((await grep(input)).replace(bed.cwd, '.')).toBe(found)
  })

  it('shows nothing of a file that takes the place of a judged one', async () => {
    const file = join(bed.cwd, 'a.ts')
    const { readableFiles } = bed.context
    // The swap happens while the tool asks for permission. The name `a.ts` still passes the
    // filter, yet from now on it leads to `.env`.
    bed.context.readableFiles = paths => {
      rmSync(file, { force: true })
      symlinkSync(join(bed.cwd, '.env'), file)
      return readableFiles(paths)
    }
    const answer = await grep({ pattern: 'find', output_mode: 'lines' })
    expect(answer).toContain('src/b.ts\n1:find(me)')
    expect(answer).not.toContain('secret')
  })

  it('runs no program that the repository names', async () => {
    const git = (...args: string[]) => execFileSync('git', args, { cwd: bed.cwd })
    // A missing list of ignored files would be fetched.
    for (const [name, value] of Object.entries({ promisor: 'true', url: bed.cwd, uploadpack: 'echo > ran #' })) {
      git('config', `remote.origin.${name}`, value)
    }
    // The index now names an object that the repository lacks. With `skip-worktree` git looks for
    // these ignore rules in the index, and would call `uploadpack` to get them.
    git('update-index', '--add', '--cacheinfo', `100644,${'1'.repeat(40)},src/.gitignore`)
    git('update-index', '--skip-worktree', 'src/.gitignore')
    // Git runs this setting as a command when it refreshes the index; the "#" cuts off the
    // arguments that it appends.
    git('config', 'core.fsmonitor', 'echo > ran #')
    await grep({ pattern: 'find' })
    expect(existsSync(join(bed.cwd, 'ran'))).toBe(false)
  })

  it('explains a broken pattern and stops at the limit', async () => {
    // The wording depends on the road: ripgrep says "unclosed group", JavaScript "Unterminated
    // group".
    expect(await grep({ pattern: 'find(' })).toMatch(/^\[failed\] .*(unclosed group|Unterminated group)/s)
    expect(await grep({ pattern: 'e', output_mode: 'lines', limit: 2 })).toBe(
      'a.ts\n1:one\n2:find(me)\n\n[There are more. 2 lines are shown: narrow the search, or raise the limit.]',
    )
  })
})
