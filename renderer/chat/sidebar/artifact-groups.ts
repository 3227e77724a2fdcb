/*
 * Sorts artifacts into groups by the root they belong to, newest first. The root comes from the
 * metadata or else from the relative path, and is then mapped to a group key. The result can hold
 * more keys than SESSION_ARTIFACT_GROUPS lists, and a caller that goes by that list shows only
 * outputs.
 */
import type { ArtifactView } from '../../conversation/artifacts/artifact-view'

/** The groups that the list shows, in their order. */
export const SESSION_ARTIFACT_GROUPS = [{ key: 'outputs', label: '产物' }]

const ARTIFACT_GROUP_ROOTS = ['outputs', 'data', 'uploads', 'plans', 'downloads']
const OWN_GROUPS = ['previews', 'materials', 'data', 'uploads', 'plans', 'downloads']
const OUTPUT_ROOTS = ['outputs', 'runtime-output', 'long_responses']
const ROOT_BY_KIND = { upload: 'uploads', material: 'materials', data: 'data', plan: 'plans', delivery: 'outputs' }

function getRootFromArtifact({ relativePath = '', metadata = {} }: ArtifactView): string {
  const { directory, artifactKind } = metadata
  // A directory that isn't blank wins over the kind, and a kind other than output wins over the
  // path.
  if (directory?.trim()) return directory.trim()
  if (artifactKind && artifactKind !== 'output') return ROOT_BY_KIND[artifactKind]
  // Either slash separates. output/runtime/x/data/a.csv has data as its fourth part and so as its
  // root; an unlisted fourth part gives runtime-output, which is grouped under outputs.
  const [first = '', second, , fourth = ''] = relativePath.split(/[\\/]+/).filter(Boolean)
  if (first === 'output' && second === 'runtime')
    return ARTIFACT_GROUP_ROOTS.includes(fourth) ? fourth : 'runtime-output'
  return artifactKind === 'output' ? 'outputs' : first
}

function getArtifactGroupKey(artifact: ArtifactView): string {
  const root = getRootFromArtifact(artifact)
  if (OWN_GROUPS.includes(root)) return root
  return OUTPUT_ROOTS.includes(root) ? 'outputs' : 'other'
}

const timeOf = ({ mtimeMs, createdMs }: ArtifactView) => mtimeMs ?? createdMs ?? 0

/** Each group newest first. */
export function groupSessionArtifacts(artifacts: readonly ArtifactView[]): Map<string, ArtifactView[]> {
  const groups = new Map<string, ArtifactView[]>()
  // toSorted copies, so the caller's array keeps its order. Equal times fall back to the title.
  for (const artifact of artifacts.toSorted((a, b) => timeOf(b) - timeOf(a) || a.title.localeCompare(b.title))) {
    const key = getArtifactGroupKey(artifact)
    const group = groups.get(key)
    if (group) group.push(artifact)
    else groups.set(key, [artifact])
  }
  return groups
}
