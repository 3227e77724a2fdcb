import { useEffect, useState } from 'react'
import { errorText } from '../../../common/error-text'
import { cn, ErrorNote, Spinner } from '../../ui'
import { readArtifactBinary } from './artifact-files'
import { type ArtifactView, getArtifactDisplayTitle } from './artifact-view'
import { useArtifactRead } from './use-artifact-read'

/** A PDF file in the browser's own viewer. As a data address, one above 2 MB would stay an empty page. */
export function PdfFrame({ artifact, className }: { artifact: ArtifactView; className?: string }) {
  const { loading, value, error } = useArtifactRead(artifact, readArtifactBinary)
  const address = usePdfAddress(loading ? undefined : value)
  const title = getArtifactDisplayTitle(artifact)
  if (error !== undefined) {
    const text = errorText(error)
    return (
      <div className={cn('flex items-center justify-center p-6', className)}>
        <ErrorNote className="min-w-0 pr-4">{text}</ErrorNote>
      </div>
    )
  }
  if (!address)
    return (
      <p role="status" className={cn('flex items-center justify-center gap-2 text-muted-foreground', className)}>
        <Spinner decorative className="size-4" />
        PDF 加载中
      </p>
    )
  return <iframe src={address} title={title} className={cn('block w-full border-0', className)} />
}

function usePdfAddress(bytes: Uint8Array | undefined): string | undefined {
  const [address, setAddress] = useState<string>()
  useEffect(() => {
    if (!bytes) return
    // The frame has no sandbox. The type keeps the browser from reading the file as a page of ours.
    const made = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: 'application/pdf' }))
    setAddress(made)
    return () => {
      URL.revokeObjectURL(made)
      setAddress(undefined)
    }
  }, [bytes])
  return address
}
