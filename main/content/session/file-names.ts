import { basename } from 'node:path'
import { canBeManaged } from '../../store/file-assets/managed-paths'
import { fitFileName } from '../../store/fit-file-name'

const isUsable = (name: string) => name !== '' && name !== '.' && name !== '..'

/** Any text as the name of a file that a workset takes: none that means a drive or device, or sets git's behaviour. */
export function safeFileName(value: string): string {
  const name = basename(value.normalize('NFC'))
    .replace(/[\x00-\x1f\x7f/\\]/g, '_')
    .replace(/^([A-Za-z]):/, '$1_')
    .replace(/[. ]+$/, '')
    .trim()
  if (!name) return 'source'
  return canBeManaged(name) && !/^\.git(attributes|modules)?$/i.test(name) ? name : `_${name}`
}

/** Marks that turn the direction of writing, and by which "gnp.exe" reads as "exe.png". */
const TURNS = /[\u202a-\u202e\u2066-\u2069]/g

export function safeOutputFileName(path: string): string {
  const name = basename(path.trim()).normalize('NFC').replace(TURNS, '')
  if (!isUsable(name)) throw new Error('Workspace output file name is invalid')
  return name
}

/** The name for people: that of the output's declared path. A managed file's own name has lost its Chinese. */
export function outputDisplayName(sourcePath: unknown, fallback: string): string {
  const isDeclared = typeof sourcePath === 'string' && isUsable(basename(sourcePath.trim()))
  return safeOutputFileName(isDeclared ? sourcePath : fallback)
}

/** "report.md", "report (2).md", "report (3).md" … */
export const numberedName = (name: string, number: number): string =>
  number === 1 ? name : fitFileName(name, ` (${number})`)
