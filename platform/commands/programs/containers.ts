/*
 * Rewrites a container's command line as commands on this machine, so that checks see the real
 * folders. The shared folders are read first; then paths inside them are exchanged for those
 * outside.
 */
import { quoteShellArgument } from '../shell/quote'
import { type Arguments, named, type Program } from './program'

interface SharedFolder {
  outside: string
  inside: string
}

/** As in "-v /srv:/data", "--volume=/srv:/data" and "--mount type=bind,source=/srv,target=/data". */
function readSharedFolder(args: Arguments, index: number): SharedFolder | undefined {
  const isValue = /^(?:-v|--volume|--mount)$/.test(args[index - 1] ?? '')
  const value = isValue ? args[index] : /^(?:-v|--(?:volume|mount)=)(.+)/s.exec(args[index] ?? '')?.[1]
  if (!value) return undefined
  // A named volume such as "data:/data" has no path in front and is no shared folder.
  const outside = /(?:^|,)(?:source|src)=([^,]+)/.exec(value)?.[1] ?? /^([/~$][^:]*):/.exec(value)?.[1]
  const inside = /(?:^|,)(?:target|destination|dst)=([^,]+)/.exec(value)?.[1] ?? /^[^:]*:(\/[^:]*)/.exec(value)?.[1]
  return outside && inside ? { outside, inside: inside.replace(/\/+$/, '') } : undefined
}

/** What a container does to this machine: its command, with the machine's folders in the place of its own names for them. */
function findCommandTexts(args: Arguments): string[] {
  const shared = args.map((_, index) => readSharedFolder(args, index))
  const folders = shared.flatMap(folder => folder ?? [])
  if (folders.length === 0) return []
  const outsideOf = (path: string) => {
    const folder = folders.find(({ inside }) => path === inside || path.startsWith(`${inside}/`))
    return folder ? folder.outside + path.slice(folder.inside.length) : path
  }
  // With "-v /srv:/data" the word "/data/x" becomes "/srv/x", and the sharing word itself is left
  // out. Splitting keeps blanks and quotes, so paths within a longer text change too.
  const words = args
    .filter((_, index) => !shared[index])
    .map(arg =>
      arg
        .split(/([\s'"]+)/)
        .map(outsideOf)
        .join(''),
    )
  // A word with a blank may be a command of its own, as behind "sh -c", so it is also given
  // separately.
  return [words.map(quoteShellArgument).join(' '), ...words.filter(word => /\s/.test(word))]
}

export const CONTAINERS: Readonly<Record<string, Program>> = named('docker nerdctl podman', { findCommandTexts })
