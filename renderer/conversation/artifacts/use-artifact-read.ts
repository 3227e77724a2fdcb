import { useEffect, useState } from 'react'
import type { ArtifactView } from './artifact-view'

interface Read<T> {
  artifact?: ArtifactView
  value?: T
  error?: unknown
}

export interface ArtifactRead<T> {
  loading: boolean
  /** While another file is read, what the last one gave. */
  value?: T
  error?: unknown
}

const NOTHING = {}

/** Reads the file anew for each record. `read` has to stay the same function. */
export function useArtifactRead<T>(
  artifact: ArtifactView | undefined,
  read: (artifact: ArtifactView) => Promise<T>,
): ArtifactRead<T> {
  const [last, setLast] = useState<Read<T>>(NOTHING)
  useEffect(() => {
    if (!artifact) return setLast(NOTHING)
    let isWanted = true
    const end = (result: Read<T>) => {
      if (isWanted) setLast({ ...result, artifact })
    }
    read(artifact).then(
      value => end({ value }),
      error => end({ error }),
    )
    return () => {
      isWanted = false
    }
  }, [artifact, read])
  if (!artifact) return { loading: false }
  // A drawing that comes before the effect must not show the last file as the new one.
  if (last.artifact !== artifact) return { loading: true, value: last.value }
  return { loading: false, value: last.value, error: last.error }
}
