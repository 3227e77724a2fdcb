/*
 * Listens for files dragged over the host and, while some are held there, draws a sheet inside it
 * that invites the drop.
 */
import { CloudUpload } from 'lucide-react'
import { createPortal } from 'react-dom'
import { useFileDrop } from './use-file-drop'

interface FileDropOverlayProps {
  host: HTMLElement
  accepts: boolean
  onDrop: (files: File[]) => void
}

/** Covers the host while files are held over it, so that no frame below gets them. */
export function FileDropOverlay({ host, accepts, onDrop }: FileDropOverlayProps) {
  // The hook runs on each draw, even when nothing shows, because it is what notices the drag.
  if (!useFileDrop(host, accepts, onDrop)) return null
  // The portal makes the sheet a child of the host, which must be positioned for `inset-0` to fit
  // it.
  return createPortal(
    <div role="status" aria-label="松开以上传文件" className="absolute inset-0 z-(--z-panel) bg-background/92 p-3">
      <div className="pointer-events-none flex h-full flex-col items-center justify-center rounded-xl border-2 border-brand/50 border-dashed bg-brand/4">
        <CloudUpload className="mb-3 size-10 text-brand" />
        <p className="font-medium text-base">松开以上传文件</p>
        <p className="mt-1 text-muted-foreground">文件将加入当前对话的待上传列表</p>
      </div>
    </div>,
    host,
  )
}
