/*
 * Shows the HTML files named by a JSON fence in sandboxed frames, one visible at a time, or the
 * fence's text when the platform offers no reader. The outer block gets the reader, FilePreview
 * parses the fence, and HtmlFiles asks for the active file. The choice made in the header decides
 * which frame is visible and where the overlay starts.
 */
import { Globe } from 'lucide-react'
import { t } from '../../../shell/i18n'
import { cn, SandboxedFrame } from '../../../ui'
import { CodeBlock } from '../../markdown/code-block'
import { HTMLPreviewOverlay } from '../../overlays/html-preview-overlay'
import { LoadPicturesButton, useNetworkPictures } from '../../overlays/network-pictures'
import { usePlatform } from '../../platform'
import type { RichBlockProps } from '../rich-block'
import type { FilePreviewSpec } from './file-fence'
import { BottomFade, FileFrame, FileNote, FilePreview, useFileChoice } from './file-preview'
import { type FileReader, failureMessage, useFiles, useReadOnce } from './use-files'

/** Pages that lie in files, without their scripts. */
export function MarkdownHtmlBlock(props: RichBlockProps) {
  // The hooks run before the early return, so their order stays the same whether or not there is a
  // reader.
  const read = useReadOnce(usePlatform().onReadFile)
  if (!read) return <CodeBlock code={props.code} language="json" className={props.className} />
  return (
    <FilePreview name="html-preview" {...props}>
      {spec => <HtmlFiles spec={spec} read={read} className={props.className} />}
    </FilePreview>
  )
}

interface HtmlFilesProps {
  spec: FilePreviewSpec
  read: FileReader<string>
  className?: string
}

function HtmlFiles({ spec, read, className }: HtmlFilesProps) {
  const choice = useFileChoice(spec.items)
  const { src } = choice.active
  // Only the active file is asked for, so a neighbour is not read until it is chosen. The results
  // are keyed by path: two items with the same src share one frame, titled by the first one's
  // label.
  const { files, isReading, failures } = useFiles([src], read)
  // This gets undefined until the active file has arrived. The call still has to happen, as a hook
  // can't be skipped.
  const pictures = useNetworkPictures(files.get(src))
  const title = spec.title ?? t('preview.htmlPreview')
  return (
    <FileFrame
      icon={<Globe />}
      title={title}
      choice={choice}
      actions={<LoadPicturesButton pictures={pictures} />}
      className={className}
    >
      {/* A page that was seen stays, so that it is there at once when the reader comes back to it. */}
      {[...files].map(([path, html]) => (
        <SandboxedFrame
          key={path}
          html={html}
          title={spec.items.find(item => item.src === path)?.label ?? title}
          pictureHosts={pictures.hostsOf(html)}
          className={cn('h-100', path !== src && 'hidden')}
        />
      ))}
      {files.has(src) ? (
        <BottomFade />
      ) : (
        <FileNote isReading={isReading} error={failureMessage(failures, 'Failed to read HTML file')} />
      )}
      <HTMLPreviewOverlay
        isOpen={choice.isOpen}
        onClose={choice.close}
        items={spec.items}
        initialIndex={choice.activeIndex}
        title={spec.title}
        onLoadContent={read}
      />
    </FileFrame>
  )
}
