import { Upload } from 'lucide-react'
import { type ReactNode, useRef, useState } from 'react'
import { cn } from '../cn'
import { Spinner } from '../page/spinner'

export interface FileDropZoneProps {
  /** What to do, in a sentence. */
  title: ReactNode
  /** Which files fit. */
  hint?: ReactNode
  /** Words that look like a button, where the sentence alone does not say that one can click. */
  action?: ReactNode
  onFiles: (files: File[]) => void
  /** None of the files fits `accept`. */
  onRefused?: () => void
  /** As in a file input, such as ".zip" or "image/*". Other dropped files are left out. */
  accept?: string
  multiple?: boolean
  disabled?: boolean
  loading?: boolean
  className?: string
}

export function FileDropZone({
  title,
  hint,
  action,
  onFiles,
  onRefused,
  accept,
  multiple = false,
  disabled = false,
  loading = false,
  className,
}: FileDropZoneProps) {
  const input = useRef<HTMLInputElement>(null)
  const [over, setOver] = useState(false)
  const closed = disabled || loading
  const take = (files: FileList | null) => {
    const fitting = [...(files ?? [])].filter(file => acceptsFile(accept, file)).slice(0, multiple ? undefined : 1)
    if (fitting.length > 0) onFiles(fitting)
    else if (files?.length) onRefused?.()
  }
  return (
    <>
      <button
        type="button"
        disabled={closed}
        aria-busy={loading || undefined}
        onClick={() => input.current?.click()}
        // A refused drop must not make the browser open the file.
        onDragOver={event => {
          event.preventDefault()
          if (!closed) setOver(true)
        }}
        onDragLeave={() => setOver(false)}
        onDrop={event => {
          event.preventDefault()
          setOver(false)
          if (!closed) take(event.dataTransfer.files)
        }}
        className={cn(
          'flex w-full flex-col items-center gap-1 rounded-lg border border-field-border border-dashed bg-background px-4 py-6 text-center transition-colors disabled:opacity-45 enabled:hover:border-foreground-30 enabled:hover:bg-foreground-3',
          over && 'border-brand bg-brand/5',
          className,
        )}
      >
        <span className="mb-1 text-muted-foreground [&_svg]:size-5 [&_svg]:stroke-[1.5]">
          {loading ? <Spinner decorative className="size-5" /> : <Upload />}
        </span>
        <span className="font-medium">{title}</span>
        {hint && <span className="text-muted-foreground text-xs">{hint}</span>}
        {action && <span className="mt-1 font-medium text-brand-text">{action}</span>}
      </button>
      <input
        ref={input}
        type="file"
        hidden
        accept={accept}
        multiple={multiple}
        onChange={event => {
          take(event.target.files)
          // The same file may be chosen again.
          event.target.value = ''
        }}
      />
    </>
  )
}

export function acceptsFile(accept: string | undefined, { name, type }: Pick<File, 'name' | 'type'>) {
  const kinds = (accept ?? '')
    .toLowerCase()
    .split(',')
    .map(kind => kind.trim())
    .filter(Boolean)
  return (
    kinds.length === 0 ||
    kinds.some(kind =>
      kind.startsWith('.')
        ? name.toLowerCase().endsWith(kind)
        : kind.endsWith('/*')
          ? type.startsWith(kind.slice(0, -1))
          : type === kind,
    )
  )
}
