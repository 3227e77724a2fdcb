import { useEffect, useEffectEvent, useState } from 'react'

const dragEventHasFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false

/** Takes the files that are dropped anywhere on `host`, and says whether some are held over it. */
export function useFileDrop(host: HTMLElement | null, accepts: boolean, onDrop: (files: File[]) => void): boolean {
  const [isDragging, setDragging] = useState(false)

  const handle = useEffectEvent((event: DragEvent) => {
    if (!event.dataTransfer || !dragEventHasFiles(event)) return
    event.preventDefault()
    event.stopPropagation()
    if (event.type === 'drop') {
      setDragging(false)
      if (accepts) onDrop([...event.dataTransfer.files])
    } else if (event.type === 'dragleave') {
      // Counting would go wrong: an element that an answer replaces under the pointer is never left.
      if (!(event.relatedTarget instanceof Node && host?.contains(event.relatedTarget))) setDragging(false)
    } else {
      event.dataTransfer.dropEffect = accepts ? 'copy' : 'none'
      setDragging(accepts)
    }
  })

  useEffect(() => {
    if (!host) return
    const life = new AbortController()
    const { signal } = life
    for (const type of ['dragenter', 'dragover', 'dragleave', 'drop'] as const) {
      // Before the editor, which would insert the file's path as text.
      host.addEventListener(type, event => handle(event), { capture: true, signal })
    }
    window.addEventListener('blur', () => setDragging(false), { signal })
    return () => life.abort()
  }, [host])

  return isDragging
}
