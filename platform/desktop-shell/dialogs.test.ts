/*
 * Runs the dialogs of each platform against made-up program answers, so no real picker opens. The
 * fake runner records the calls that reach an installed program; the tests read from it what was
 * started and with which arguments and environment. The Linux cases cover how output and exit
 * codes become paths, "cancelled" or an error, and the macOS and Windows case checks how a request
 * travels.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, describe, expect, it } from 'vitest'
import { MACOS_PICKER, WINDOWS_PICKER } from './dialog-scripts'
import { createDialogs } from './dialogs'
import type { ProgramResult, RunProgram } from './run-program'

/**
 * A real folder is needed because the starting point of a picker is looked up on disk.
 */
const folder = mkdtempSync(join(tmpdir(), 'korvane-dialogs-'))
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * Carries the code ENOENT, at which the Linux picker goes on to the next program instead of giving
 * up.
 */
const missing = Object.assign(new Error('spawn ENOENT'), { code: 'ENOENT' })
const screen = { DISPLAY: ':0' }

/** Plays the system's programs; the ones not named are not installed. */
function programs(answers: Record<string, Partial<ProgramResult>>) {
  const calls: { command: string; args: readonly string[]; env?: Readonly<Record<string, string>> }[] = []
  const run: RunProgram = async (command, args, options) => {
    const answer = answers[command]
    if (!answer) throw missing
    // Noted after the check above, so a program that is not installed leaves no call behind.
    calls.push({ command, args, env: options?.env })
    return { code: 0, output: '', errorOutput: '', ...answer }
  }
  return { run, calls }
}

describe('file dialogs', () => {
  // The first row has "|" inside a path, which must not split it. In the third the answer also
  // ends with a separator, and the empty piece after it must not count as a path.
  it.each([
    ['zenity', { zenity: { output: '/a b\u001f/c|d\n' } }, ['/a b', '/c|d']],
    ['kdialog when zenity is missing', { kdialog: { output: '/a b\n/c\n' } }, ['/a b', '/c']],
    ['yad when it is the only one', { yad: { output: '/a b\u001f/c\u001f\n' } }, ['/a b', '/c']],
    ['yad closed by Escape', { yad: { code: 252 } }, undefined],
    ['a cancelled picker', { zenity: { code: 1, errorOutput: 'Gtk-WARNING: a theme is missing' } }, undefined],
  ])('Linux: reads the answer of %s', async (_, answers, chosen) => {
    const dialogs = createDialogs({ platform: 'linux', env: screen, run: programs(answers).run })
    expect(await dialogs.open(undefined, { pick: 'files', several: true })).toEqual(chosen)
  })

  // In the second row zenity is installed and would answer; the empty environment alone must lead
  // to the error.
  it.each([
    ['no picker is installed', {}, screen, '请安装 yad、zenity 或 kdialog'],
    ['there is no screen', { zenity: {} }, {}, '没有图形界面'],
    [
      'the screen refuses',
      { zenity: { code: 1, errorOutput: 'cannot open display: :0' } },
      screen,
      'cannot open display',
    ],
  ])('Linux: says so when %s, instead of "cancelled"', async (_, answers, env, message) => {
    const dialogs = createDialogs({ platform: 'linux', env, run: programs(answers).run })
    await expect(dialogs.save(undefined, {})).rejects.toThrow(message)
  })

  it('answers "cancelled" while another picker is open', async () => {
    const { run, calls } = programs({ yad: { output: '/a\n' } })
    const dialogs = createDialogs({ platform: 'linux', env: screen, run })
    // The first call marks the picker as open before it waits for anything, so the second finds it
    // taken and answers undefined. The later save shows that the mark is lifted again.
    const answers = await Promise.all([dialogs.open(undefined, { pick: 'folder' }), dialogs.save(undefined, {})])
    expect([answers, calls.length]).toEqual([[['/a'], undefined], 1])
    expect(await dialogs.save(undefined, {})).toBe('/a')
  })

  // The locale xx_YY is not installed, so the picker must be given one that is; with LANG alone at
  // C.UTF-8 nothing is added.
  it.runIf(process.platform === 'linux').each([
    [{ LANG: 'xx_YY.UTF-8' }, { LC_ALL: 'C.UTF-8', LANGUAGE: 'xx_YY' }],
    [{ LANG: 'C.UTF-8', LC_TIME: 'xx_YY.UTF-8' }, { LC_ALL: 'C.UTF-8' }],
    [{}, { LC_ALL: 'C.UTF-8' }],
    [{ LANG: 'C.UTF-8' }, {}],
  ])('Linux: under %o the picker gets %o', async (locale, added) => {
    const { run, calls } = programs({ yad: {} })
    await createDialogs({ platform: 'linux', env: { ...screen, ...locale }, run }).save(undefined, {})
    expect(calls[0]?.env).toEqual(added)
  })

  it.each(['darwin', 'win32'] as const)('%s: hands the texts over as data beside a fixed script', async platform => {
    // Quotes, a command substitution and a backtick would each break out of a carelessly built
    // command line.
    const title = `"; rm -rf ~ '$(id)\``
    const answer = { output: JSON.stringify([join(folder, 'new.txt')]) }
    const { run, calls } = programs({ osascript: answer, 'powershell.exe': answer })
    // The folder "gone" does not exist, so the request must name its parent and still offer
    // new.txt.
    const defaultPath = join(folder, 'gone', 'new.txt')
    const filters = [{ name: 'Text|', extensions: ['txt', 'md'] }]
    const chosen = await createDialogs({ platform, run }).save(undefined, { title, defaultPath, filters })
    expect(chosen).toBe(join(folder, 'new.txt'))

    const [{ args = [], env } = {}] = calls
    const script = platform === 'darwin' ? MACOS_PICKER : WINDOWS_PICKER
    const data = platform === 'darwin' ? args.at(-1) : env?.KORVANE_DIALOG
    expect(args[args.indexOf(script)]).toBe(script)
    // With the data itself set aside, no other argument may hold a piece of the title.
    expect(args.filter(arg => arg !== data).join()).not.toContain('rm -rf')
    expect(JSON.parse(data ?? '')).toMatchObject({ kind: 'save', title, folder, name: 'new.txt' })
  })
})
