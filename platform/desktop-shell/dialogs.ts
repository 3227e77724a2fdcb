/*
 * Opens the file picker of the system by running a foreign program and turns its answer into
 * paths. Both public methods build one request, which passes through a shared guard to the picker
 * chosen for the platform. On Linux several programs are tried in turn, while macOS and Windows
 * run a fixed script that gets the request as JSON. A cancelled picker gives undefined; a picker
 * that can't be shown throws.
 */
import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { z } from 'zod'
import { App_Name } from '../../common/app-constants'
import { MACOS_PICKER, WINDOWS_PICKER } from './dialog-scripts'
import { localeFallback } from './locale-fallback'
import { isMissingProgram, type ProgramResult, type RunProgram, runProgram } from './run-program'
import type { FileFilter, ShellDialogs } from './types'

export interface DialogsOptions {
  platform?: NodeJS.Platform
  run?: RunProgram
  env?: NodeJS.ProcessEnv
}

interface Request {
  kind: 'files' | 'folder' | 'save'
  title: string
  /** An existing folder where the picker opens. */
  folder: string
  /** The file name offered, or nothing. */
  name: string
  filters: readonly FileFilter[]
  several: boolean
  createFolder: boolean
}

/**
 * Undefined means cancelled; a failure must be thrown, since the caller can't tell it from a
 * cancel otherwise.
 */
type Picker = (request: Request, run: RunProgram) => Promise<readonly string[] | undefined>

/**
 * Null is the scripts' word for cancelled. An empty list or an empty path is refused as a broken
 * answer.
 */
const ChosenPaths = z.array(z.string().min(1)).min(1).nullable()

function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false
}

/** Where to open, and the name to offer there: every picker wants an existing folder. */
function startingPoint(defaultPath: string | undefined): { folder: string; name: string } {
  if (!defaultPath) return { folder: homedir(), name: '' }
  // A relative path counts from the home folder, not from the working directory; an absolute one
  // stays as it is.
  const path = resolve(homedir(), defaultPath)
  if (isFolder(path)) return { folder: path, name: '' }
  let folder = dirname(path)
  // Climbs to the nearest folder that exists: for /home/a/gone/new.txt without "gone" it gives
  // /home/a and the name new.txt. The root is its own parent, which ends the loop.
  while (!isFolder(folder) && folder !== dirname(folder)) folder = dirname(folder)
  return { folder, name: basename(path) }
}

const everyFile = (filter: FileFilter) => filter.extensions.length === 0 || filter.extensions.includes('*')

/** File systems of Linux tell ".PNG" from ".png"; people don't. */
const anyCase = (extension: string) =>
  extension.replace(/\p{L}/gu, letter => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)

/**
 * For "png" this gives "*.png", or "*.[pP][nN][gG]" when written with anyCase.
 */
const patterns = (filter: FileFilter, write = (extension: string) => extension) =>
  everyFile(filter) ? ['*'] : filter.extensions.map(extension => `*.${write(extension)}`)

const YAD_WINDOW_CLOSED = 252

/** Exit code 1 says "cancelled", but also "no screen". */
function pathsOf(program: string, { code, output, errorOutput }: ProgramResult, separator: string) {
  if (code === 0) {
    // The final newline belongs to the program's output, not to the last path. Empty pieces, as
    // after a closing separator, are dropped.
    const paths = output.replace(/\n$/, '').split(separator).filter(Boolean)
    return paths.length > 0 ? paths : undefined
  }
  if (code === YAD_WINDOW_CLOSED) return undefined
  // Exit code 1 counts as a cancel unless the error text speaks of the display; mere toolkit
  // warnings must not turn a cancel into an error.
  if (code === 1 && !/cannot open display|could not connect to display/i.test(errorOutput)) return undefined
  throw new Error(`无法打开文件选择窗口（${program}）：${errorOutput.trim() || `退出码 ${code}`}`)
}

/** zenity and yad take the same arguments. */
const gtkPicker =
  (program: string, ...ownArgs: string[]): Picker =>
  async ({ kind, title, folder, name, filters, several }, run) => {
    // A control character hardly ever seen in file names, unlike "|" or a space, so paths come
    // apart where they should.
    const separator = '\u001f'
    // Without a name the path ends in a slash, so the picker opens inside the folder instead of
    // selecting it in its parent.
    const args = ['--file-selection', `--filename=${join(folder, name || '/')}`, `--separator=${separator}`, ...ownArgs]
    if (title) args.push(`--title=${title}`)
    if (kind === 'folder') args.push('--directory')
    if (kind === 'save') args.push('--save', '--confirm-overwrite')
    if (several) args.push('--multiple')
    for (const filter of kind === 'folder' ? [] : filters) {
      // The first "|" parts the name from its patterns, so one inside the name becomes a space.
      args.push(`--file-filter=${filter.name.replaceAll('|', ' ')} | ${patterns(filter, anyCase).join(' ')}`)
    }
    return pathsOf(program, await run(program, args), separator)
  }

const zenity = gtkPicker('zenity')
const yad = gtkPicker(
  'yad',
  `--title=${App_Name}`,
  '--center',
  '--width=860',
  '--height=560',
  '--button=取消:1',
  '--button=确定:0',
)

const kdialog: Picker = async ({ kind, title, folder, name, filters, several }, run) => {
  const args = title ? [`--title=${title}`] : []
  // Separate output puts each path on its own line, which is why the answer is split at newlines
  // below.
  if (several && kind === 'files') args.push('--multiple', '--separate-output')
  if (kind === 'folder') args.push('--getexistingdirectory', folder)
  else {
    args.push(kind === 'save' ? '--getsavefilename' : '--getopenfilename', join(folder, name))
    // A slash would make it a list of media types.
    const lines = filters.map(
      filter => `${filter.name.replace(/[/()|;]/g, ' ').trim()} (${patterns(filter).join(' ')})`,
    )
    // The double dash ends the options, so a filter name that starts with a dash is not read as
    // one.
    if (lines.length > 0) args.push('--', lines.join(';;'))
  }
  return pathsOf('kdialog', await run('kdialog', args), '\n')
}

function scriptAnswer({ code, output, errorOutput }: ProgramResult) {
  // The scripts report a cancel as null with exit code 0, so any other code is a real failure.
  if (code !== 0) throw new Error(`无法打开文件选择窗口：${errorOutput.trim() || `退出码 ${code}`}`)
  return ChosenPaths.parse(JSON.parse(output)) ?? undefined
}

const macos: Picker = async (request, run) => {
  // One filter that takes every file lifts the limit for all: the script sets no types when the
  // list is empty.
  const extensions = request.filters.some(everyFile) ? [] : request.filters.flatMap(filter => filter.extensions)
  const data = JSON.stringify({ ...request, extensions })
  return scriptAnswer(await run('osascript', ['-l', 'JavaScript', '-e', MACOS_PICKER, data]))
}

const windows: Picker = async (request, run) => {
  // Names and patterns alternate between bars: "Text|" with txt and md becomes "Text |*.txt;*.md".
  const filter = request.filters
    .map(entry => `${entry.name.replaceAll('|', ' ')}|${everyFile(entry) ? '*.*' : patterns(entry).join(';')}`)
    .join('|')
  return scriptAnswer(
    await run('powershell.exe', ['-NoProfile', '-NonInteractive', '-STA', '-Command', WINDOWS_PICKER], {
      env: { KORVANE_DIALOG: JSON.stringify({ ...request, filter }) },
    }),
  )
}

/** KDE's own picker first under KDE, GNOME's first elsewhere; each serves when those before it are missing. */
const linux =
  (env: NodeJS.ProcessEnv): Picker =>
  async (request, run) => {
    // Checked before any program starts, so a missing screen is not mistaken for a cancel.
    if (!env.DISPLAY && !env.WAYLAND_DISPLAY) throw new Error('当前没有图形界面，无法打开文件选择窗口。')
    const kde = env.XDG_CURRENT_DESKTOP?.toUpperCase().includes('KDE')
    const locale = localeFallback(env, 'linux')
    for (const pick of kde ? [kdialog, zenity, yad] : [zenity, yad, kdialog]) {
      try {
        // A cancel returns here as well, so the user is not shown a second picker after closing
        // the first.
        return await pick(request, (command, args) => run(command, args, { env: locale }))
      } catch (error) {
        // Only a missing program leads on to the next; other errors reach the caller.
        if (!isMissingProgram(error)) throw error
      }
    }
    throw new Error('系统缺少文件选择程序。请安装 yad、zenity 或 kdialog 后重试。')
  }

/** The system's own file pickers. They belong to no window: a foreign program shows them, one at a time. */
export function createDialogs(options: DialogsOptions = {}): ShellDialogs {
  const { platform = process.platform, run = runProgram, env = process.env } = options
  const picker = platform === 'darwin' ? macos : platform === 'win32' ? windows : linux(env)
  let isOpen = false
  const pick = async (request: Request) => {
    // The page stays usable behind the picker, so a second click is easily made.
    if (isOpen) return undefined
    isOpen = true
    try {
      return await picker(request, run)
    } finally {
      // Also runs when the picker throws; otherwise one failure would block later dialogs for
      // good.
      isOpen = false
    }
  }
  return {
    open: (_parent, { title = '', defaultPath, filters = [], pick: kind, several = false, createFolder = false }) =>
      pick({ kind, title, ...startingPoint(defaultPath), filters, several, createFolder }),
    async save(_parent, { title = '', defaultPath, filters = [] }) {
      const request = { kind: 'save' as const, title, ...startingPoint(defaultPath), filters }
      // A save has one target, so the first path is the whole answer; undefined passes through.
      return (await pick({ ...request, several: false, createFolder: true }))?.[0]
    },
  }
}
