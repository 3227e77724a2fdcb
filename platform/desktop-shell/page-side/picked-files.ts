import { PICKED_FILES } from '../page-messages'

type AskPaths = (id: number, count: number) => Promise<unknown>

/**
 * The browser tells a file's path only outside the page, and not at once. So a drop or choice of files is held back
 * until the paths are known, then happens again for the page's own code.
 */
export function watchPickedFiles(paths: WeakMap<File, string>, askPaths: AskPaths): void {
  const asked = new Map<number, readonly File[]>()
  const repeated = new WeakSet<Event>()
  Object.defineProperty(window, PICKED_FILES, { value: asked })
  let lastId = 0

  const learnPaths = async (files: readonly File[]) => {
    const id = ++lastId
    asked.set(id, files)
    try {
      const answer = await askPaths(id, files.length)
      if (Array.isArray(answer)) files.forEach((file, index) => void paths.set(file, String(answer[index] ?? '')))
    } finally {
      asked.delete(id)
    }
  }

  const holdBack = (event: Event, files: FileList | null | undefined, again: (files: readonly File[]) => Event) => {
    const unknown = [...(files ?? [])].filter(file => !paths.has(file))
    if (repeated.has(event) || unknown.length === 0) return
    const target = event.target
    const all = [...(files ?? [])]
    event.stopImmediatePropagation()
    const repeat = () => {
      const next = again(all)
      repeated.add(next)
      target?.dispatchEvent(next)
    }
    // Without paths the page still gets its files.
    learnPaths(unknown).then(repeat, repeat)
  }

  addEventListener(
    'change',
    event => {
      if (!(event.target instanceof HTMLInputElement) || event.target.type !== 'file') return
      holdBack(event, event.target.files, () => new Event('change', { bubbles: true }))
    },
    true,
  )
  addEventListener(
    'drop',
    event => {
      holdBack(event, event.dataTransfer?.files, files => {
        const dataTransfer = new DataTransfer()
        for (const file of files) dataTransfer.items.add(file)
        const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event
        const place = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey }
        return new DragEvent('drop', { ...place, dataTransfer, bubbles: true, cancelable: true, composed: true })
      })
      // The browser would open the file in place of the page.
      event.preventDefault()
    },
    true,
  )
}
