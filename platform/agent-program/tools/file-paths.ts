/*
 * Resolves the paths in tool inputs and makes sure that a file can be opened. resolveToolPath
 * gives the absolute path, and statFile returns its state or throws a message for the model. For a
 * missing file this message names files in the same folder with nearly the same name.
 */
import { type Stats, statSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, extname, join, resolve } from 'node:path'
import { placeForTools } from '../room'

/** The absolute path that a tool input means. */
export function resolveToolPath(path: string, cwd: string): string {
  const wanted = path.trim()
  if (wanted === '') throw new Error('The path is empty.')
  // The home folder is meant by ~ alone or before a slash; a name like ~draft is an ordinary one
  // in the working folder.
  return placeForTools(/^~($|[\\/])/.test(wanted) ? join(homedir(), wanted.slice(1)) : resolve(cwd, wanted))
}

/** The state of a file that has to be there. */
export async function statFile(path: string, cwd: string): Promise<Stats> {
  // Follows links, so a link to a folder is refused as a folder.
  const info = statSync(path, { throwIfNoEntry: false })
  if (!info) throw new Error(await missingFileText(path, cwd))
  if (info.isDirectory()) throw new Error(`${path} is a folder. List its files with Glob, or with \`ls\` in Bash.`)
  // Reading a pipe or a device might never end.
  if (!info.isFile()) throw new Error(`${path} is no regular file and cannot be opened.`)
  return info
}

async function missingFileText(path: string, cwd: string): Promise<string> {
  const names = await readdir(dirname(path)).catch(() => undefined)
  if (!names) return `${path} does not exist, and neither does its folder. The working folder is ${cwd}.`
  // Ignores the extension, case, runs of white space and variants such as full-width letters:
  // notes.txt and Notes.md both become notes.
  const plain = (name: string) => basename(name, extname(name)).normalize('NFKC').toLowerCase().replace(/\s+/g, ' ')
  const similar = names.filter(name => plain(name) === plain(path)).slice(0, 3)
  const hint = similar.length > 0 ? ` Did you mean ${similar.map(name => join(dirname(path), name)).join(' or ')}?` : ''
  return `${path} does not exist.${hint || ` The working folder is ${cwd}.`}`
}
