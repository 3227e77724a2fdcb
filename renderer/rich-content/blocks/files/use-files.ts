import { useEffect, useMemo, useRef, useState } from 'react'

export type FileReader<Content> = (path: string) => Promise<Content>

/** Reads each path once, for as long as it works; a failed one is read again when it is asked for again. */
export const useReadOnce = <Content>(read: FileReader<Content> | undefined) =>
  useMemo(() => read && readOnce(read), [read])

function readOnce<Content>(read: FileReader<Content>): FileReader<Content> {
  const reads = new Map<string, Promise<Content>>()
  return path => {
    const known = reads.get(path)
    if (known) return known
    const reading = read(path)
    reads.set(path, reading)
    reading.catch(() => reads.delete(path))
    return reading
  }
}

const NONE = '[]'
const NO_FAILURES: readonly unknown[] = []

/**
 * The contents of files, of which the missing ones are read together. Those that failed are read once more after others
 * have come in, or when the paths change.
 */
export function useFiles<Content>(paths: readonly string[], read: FileReader<Content> | undefined) {
  const [files, setFiles] = useState<ReadonlyMap<string, Content>>(new Map())
  const [failures, setFailures] = useState(NO_FAILURES)
  const missing = JSON.stringify([...new Set(paths)].filter(path => !files.has(path)))
  const canRead = read !== undefined
  // A host may hand over a new function with each drawing.
  const reader = useRef(read)
  useEffect(() => {
    reader.current = read
  })

  useEffect(() => {
    setFailures(NO_FAILURES)
    const { current } = reader
    if (!canRead || !current || missing === NONE) return
    let overtaken = false
    const wanted: string[] = JSON.parse(missing)
    void Promise.allSettled(wanted.map(path => current(path))).then(results => {
      if (overtaken) return
      const found = results.flatMap((result, index): [string, Content][] =>
        result.status === 'fulfilled' ? [[wanted[index] ?? '', result.value]] : [],
      )
      if (found.length > 0) setFiles(known => new Map([...known, ...found]))
      setFailures(results.flatMap(result => (result.status === 'rejected' ? [result.reason] : [])))
    })
    return () => {
      overtaken = true
    }
  }, [missing, canRead])

  return { files, isReading: missing !== NONE && canRead && failures.length === 0, failures }
}

export const failureMessage = (failures: readonly unknown[], otherwise: string) => {
  const [failure] = failures
  return failures.length === 0 ? undefined : (failure instanceof Error && failure.message) || otherwise
}
