import { executableName } from '../shell/executables'
import type { PlacedCommand } from './fence-types'

const SEARCHES = /^(?:[efz]?grep|ack|ag|rg)$/
const SEARCHES_ALWAYS = /^(?:ack|ag|rg)$/
const RECURSIVE = /^(?:-[A-Za-z]*[rR]|--(?:dereference-)?recursive$|--directories=recurse$)/
const COPIES_ALL = /^(?:-[A-Za-z]*[arR]|--archive$|--recursive$)/

/**
 * The folders that a command reads, moves or changes with everything in them, as it names them. Programs that only list
 * names don't count.
 */
export function findWholeFolders({ texts, executableIndex }: PlacedCommand): string[] {
  const name = executableName(texts[executableIndex] ?? '')
  const args = texts.slice(executableIndex + 1)
  const has = (pattern: RegExp) => args.some(arg => pattern.test(arg))
  const paths = args.filter(arg => !arg.startsWith('-'))
  if (SEARCHES.test(name)) return SEARCHES_ALWAYS.test(name) || has(RECURSIVE) ? findSearchedFolders(args) : []
  switch (name) {
    case 'ln':
    case 'mv':
      return getSources(args)
    case 'cp':
    case 'rsync':
    case 'scp':
      return has(COPIES_ALL) ? getSources(args) : []
    case 'tar':
      return has(/^(?:--create$|-[A-Za-z]*[cru])/) || /^[A-Za-z]*[cru]/.test(args[0] ?? '') ? paths : []
    case 'chgrp':
    case 'chmod':
    case 'chown':
    case 'diff':
    case 'rm':
    case 'zip':
      return has(RECURSIVE) ? paths : []
    default:
      return []
  }
}

/** The first word is what to search for, unless an option has named it. */
function findSearchedFolders(args: readonly string[]): string[] {
  const isNamed = args.some(arg => /^(?:-[A-Za-z]*[ef]|--(?:file|files|regexp)(?:=.*)?)$/.test(arg))
  const paths = args.filter((arg, index) => !arg.startsWith('-') && !/^-[A-Za-z]*[ef]$/.test(args[index - 1] ?? ''))
  const folders = isNamed ? paths : paths.slice(1)
  return folders.length > 0 ? folders : ['.']
}

/** What a program such as "mv" takes, without the place to which it goes. */
export function getSources(args: readonly string[]): string[] {
  const target = args.findIndex(arg => /^(?:-[a-zA-Z]*t|--target-directory)$/.test(arg))
  const isTargetNamed = target !== -1 || args.some(arg => arg.startsWith('--target-directory='))
  const paths = args.filter((arg, index) => !arg.startsWith('-') && (target === -1 || index !== target + 1))
  return isTargetNamed ? paths : paths.slice(0, -1)
}
