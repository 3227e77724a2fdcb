import { expandShellBraceCandidates } from '../../../platform/commands/shell/brace-expansion'
import type { PathCandidate } from './bash-candidates'
import type { FenceResolution } from './fence-types'
import { expandShellPathForFence, resolvePlainPath, resolveRealFencePath, resolveWorkspaceFencePath } from './paths'

/** What a candidate stands for; undefined for braces that shells read in different ways, or that make too many paths. */
export const expandCandidate = ({ text, hasBraces }: PathCandidate): string[] | undefined =>
  hasBraces ? expandShellBraceCandidates(text) : [text]

export type CandidateResolution = { ok: true; paths: string[] } | Exclude<FenceResolution, { ok: true }>

/** The absolute paths that one of them leads to: behind a link the system takes ".." from where the link leads. */
export function resolveCandidate(path: string, candidate: PathCandidate, workspaceRoot: string): CandidateResolution {
  const resolution = candidate.isPlain
    ? resolveQuotedPath(path, candidate.folder, workspaceRoot)
    : resolveWorkspaceFencePath(path, workspaceRoot, candidate.folder)
  if (!resolution.ok) return resolution
  const physicalPath = findPhysicalPath(path, candidate.folder)
  const isElsewhere = physicalPath !== undefined && physicalPath !== resolution.path
  return { ok: true, paths: isElsewhere ? [resolution.path, physicalPath] : [resolution.path] }
}

/** Only a leading "~" is left to expand. */
function resolveQuotedPath(path: string, folder: string, workspaceRoot: string): FenceResolution {
  const [home = ''] = /^~[^/\\]*/.exec(path) ?? []
  const expansion = expandShellPathForFence(home)
  if (!expansion.ok) return expansion
  return { ok: true, path: resolvePlainPath(expansion.path + path.slice(home.length), workspaceRoot, folder) }
}

function findPhysicalPath(written: string, folder: string): string | undefined {
  if (!/[^./]\/+\.\.(?:\/|$)/.test(written)) return undefined
  const expansion = expandShellPathForFence(written)
  const path = expansion.ok ? expansion.path : written
  let place = path.startsWith('/') ? '/' : folder
  for (const name of path.split('/')) {
    if (name !== '') place = `${name === '..' ? (resolveRealFencePath(place) ?? place) : place}/${name}`
  }
  return resolveRealFencePath(place)
}
