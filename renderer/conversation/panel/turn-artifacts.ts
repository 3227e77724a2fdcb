import { shallow } from 'zustand/shallow'
import type { ArtifactPlacement, ArtifactView } from '../artifacts/artifact-view'
import type { ConversationTurnView } from '../model/timeline-types'

export type ArtifactsByAnchor = ReadonlyMap<string, readonly ArtifactView[]>

const NONE: readonly ArtifactView[] = []

export function groupArtifacts(placements: readonly ArtifactPlacement[]): ArtifactsByAnchor {
  const groups = new Map<string, ArtifactView[]>()
  for (const { turnId, artifact } of placements) {
    const group = groups.get(turnId)
    if (group) group.push(artifact)
    else groups.set(turnId, [artifact])
  }
  return groups
}

/** The files that a turn has delivered, each of them once. */
export function getArtifactsForTurn(
  { artifactAnchorKeys }: Pick<ConversationTurnView, 'artifactAnchorKeys'>,
  groups: ArtifactsByAnchor,
): readonly ArtifactView[] {
  const found = new Map<string, ArtifactView>()
  if (groups.size > 0) {
    for (const artifact of artifactAnchorKeys.flatMap(key => groups.get(key) ?? [])) {
      if (!found.has(artifact.id)) found.set(artifact.id, artifact)
    }
  }
  return found.size > 0 ? [...found.values()] : NONE
}

/** Remembers lists by the ids of their turns. One that holds the same files as before stays the same object. */
export function keepArtifactLists() {
  const lists = new Map<string, readonly ArtifactView[]>()
  return (turnId: string, list: readonly ArtifactView[]): readonly ArtifactView[] => {
    const known = lists.get(turnId)
    if (known && shallow(known, list)) return known
    lists.set(turnId, list)
    return list
  }
}
