/*
 * Shows one file within a pane, each kind in its own viewer. `ArtifactPreviewContent` is handed
 * the text by its caller and settles that read's waiting and failure before it looks at the kind.
 * Pictures, videos and PDF files don't come from this text: `Media` and `PdfFrame` read them and
 * have waiting and error states of their own.
 */
import { type ReactNode, useDeferredValue, useMemo, useState } from 'react'
import { errorText } from '../../../common/error-text'
import { Markdown } from '../../rich-content/markdown/markdown'
import { HighlightedCodeViewer } from '../../rich-content/overlays/highlighted-code-viewer'
import { LoadPicturesButton, useNetworkPictures } from '../../rich-content/overlays/network-pictures'
import { PlatformProvider } from '../../rich-content/platform'
import { SandboxedFrame, ScrollArea, Spinner } from '../../ui'
import { createConversationPlatformActions } from '../panel/platform-actions'
import { readArtifactDataUrl } from './artifact-files'
import type { ArtifactView } from './artifact-view'
import { PdfFrame } from './pdf-frame'
import { useArtifactRead } from './use-artifact-read'
import type { ArtifactTextContent } from './use-artifact-text'

export interface PreviewSurroundings {
  /** The partner's folder, in which the relative paths of a document begin. */
  workspacePath?: string
  /** Escape inside a web page, which the window does not hear. */
  onEscape: () => void
}

interface ArtifactPreviewContentProps extends PreviewSurroundings {
  artifact: ArtifactView
  text: ArtifactTextContent
}

/** A file in the way of its kind. */
export function ArtifactPreviewContent(props: ArtifactPreviewContentProps) {
  const { artifact, text, workspacePath, onEscape } = props
  const { kind, title, language, path, relativePath } = artifact
  const { content, jsonData, error, loading } = text
  if (loading) return <Waiting>正在读取文件</Waiting>
  if (error) return <Failure>{error}</Failure>
  // An empty document shows a note in italics instead of a blank pane.
  if (kind === 'markdown') return <MarkdownFile content={content || '*空文件*'} workspacePath={workspacePath} />
  // JSON that has been parsed is shown indented; otherwise both kinds show the raw text.
  if (kind === 'text' || kind === 'json') return <PlainText content={content} value={jsonData} />
  if (kind === 'python' || kind === 'code') {
    return (
      <HighlightedCodeViewer code={content} language={language} filePath={path || relativePath} className="flex-1" />
    )
  }
  if (kind === 'image' || kind === 'video') return <Media artifact={artifact} />
  if (kind === 'pdf') return <PdfFrame artifact={artifact} className="min-h-0 flex-1" />
  // A page without content falls through to the note below, where `spreadsheet` and `file` end as
  // well.
  if (kind === 'html' && content) return <WebPage html={content} title={title || 'HTML Preview'} onEscape={onEscape} />
  return <p className={NOTE_LOOK}>该类型文件暂不支持内嵌预览</p>
}

const NOTE_LOOK = 'flex min-h-60 flex-1 items-center justify-center gap-2 px-6 text-center text-muted-foreground'

/** Shows only when it lasts: most files are read within some frames. */
const Waiting = ({ children }: { children: string }) => (
  <p role="status" className={`${NOTE_LOOK} fade-in-0 fill-mode-both animate-in delay-150`}>
    <Spinner decorative className="size-4" />
    {children}
  </p>
)

/**
 * `min-w-0` lets the text shrink inside the flex row, so that a long path in a message wraps
 * instead of widening the pane.
 */
const Failure = ({ children }: { children: string }) => (
  <p role="alert" className={NOTE_LOOK}>
    <span className="min-w-0 break-words text-destructive-text">{children}</span>
  </p>
)

const Scrolling = ({ children }: { children: ReactNode }) => (
  <ScrollArea label="产物内容" className="flex-1 p-4 -outline-offset-2">
    {children}
  </ScrollArea>
)

/** More than a window shows. */
const FIRST_CHARACTERS = 2000

function MarkdownFile({ content, workspacePath }: { content: string; workspacePath?: string }) {
  // Stays the same object while the folder does, so the provider doesn't get new actions at each
  // render.
  const actions = useMemo(() => createConversationPlatformActions(workspacePath), [workspacePath])
  // The beginning is drawn at once, and the rest while it is read.
  const firstEnd = content.indexOf('\n\n', FIRST_CHARACTERS)
  // The second argument counts for the first render only; React then draws the whole text in the
  // background. With a blank line at 2100, the first 2102 characters come first. The cut falls on
  // a blank line so that no paragraph is split, and without one after 2000 the whole text is drawn
  // at once. When `content` changes later, the old text stays until the new one is ready.
  const shown = useDeferredValue(content, firstEnd < 0 ? content : content.slice(0, firstEnd + 2))
  return (
    <Scrolling>
      <PlatformProvider actions={actions}>
        <Markdown
          mode="full"
          className="mx-auto max-w-212"
          onUrlClick={actions.onOpenUrl}
          onFileClick={actions.onOpenFile}
        >
          {shown}
        </Markdown>
      </PlatformProvider>
    </Scrolling>
  )
}

function PlainText({ content, value }: { content: string; value: unknown }) {
  // `indented` gives undefined when there is no parsed object, and then the file's own text is
  // shown.
  const shown = useMemo(() => indented(value) ?? content, [content, value])
  return (
    <Scrolling>
      <pre className="whitespace-pre-wrap break-words font-mono text-xs">{shown}</pre>
    </Scrolling>
  )
}

function indented(value: unknown): string | undefined {
  try {
    // `typeof null` is "object", so a file that holds `null` prints as such. A bare string or
    // number isn't an object and falls back to the raw text.
    return typeof value === 'object' ? JSON.stringify(value, null, 2) : undefined
  } catch {
    // Nested too deeply to be written.
    return undefined
  }
}

function Media({ artifact }: { artifact: ArtifactView }) {
  const { loading, value, error } = useArtifactRead(artifact, readArtifactDataUrl)
  // Set when the file was read but the browser can't decode it, which the read itself doesn't
  // notice.
  const [isBroken, setBroken] = useState(false)
  const isPicture = artifact.kind === 'image'
  if (loading) return <Waiting>{isPicture ? '图片加载中' : '视频加载中'}</Waiting>
  if (error !== undefined) return <Failure>{errorText(error)}</Failure>
  // An empty address ends here too, as there would be nothing for the element to load.
  if (isBroken || !value) return <Failure>文件已损坏，或其格式无法在这里显示</Failure>
  const media = {
    src: value,
    className: 'max-h-[calc(100vh-220px)] w-full object-contain',
    // Replaces the element with the failure note instead of leaving a broken picture or an empty
    // player.
    onError: () => setBroken(true),
  }
  return <Scrolling>{isPicture ? <img {...media} alt={artifact.title} /> : <video {...media} controls />}</Scrolling>
}

function WebPage({ html, title, onEscape }: { html: string; title: string; onEscape: () => void }) {
  // The bar around the button is hidden by `empty:hidden` whenever the button draws nothing, so no
  // empty strip stays above the page.
  const pictures = useNetworkPictures(html)
  return (
    <>
      <div className="flex justify-end border-b px-2 py-1 empty:hidden">
        <LoadPicturesButton pictures={pictures} />
      </div>
      <SandboxedFrame
        html={html}
        title={title}
        pictureHosts={pictures.hosts}
        onEscape={onEscape}
        className="min-h-0 flex-1"
      />
    </>
  )
}
