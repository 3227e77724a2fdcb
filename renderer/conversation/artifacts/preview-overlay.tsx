/*
 * Chooses the overlay for a delivered file by its kind. `ArtifactPreview` first sorts out the
 * kinds that are only opened elsewhere, then documents and web pages, and leaves pictures, PDF
 * files, JSON and code to the shared viewers. `actionsFor` binds opening, revealing and loading to
 * the artifact, so that no viewer has to find the file by a path. When opening or revealing fails,
 * a toast says so.
 */
import { FileSpreadsheet, Files, FileText, FileVideo } from 'lucide-react'
import { type ReactNode, useMemo } from 'react'
import { CodePreviewOverlay } from '../../rich-content/overlays/code-preview-overlay'
import { ImagePreviewOverlay } from '../../rich-content/overlays/image-preview-overlay'
import { JSONPreviewOverlay } from '../../rich-content/overlays/json-preview-overlay'
import { PDFPreviewOverlay } from '../../rich-content/overlays/pdf-preview-overlay'
import { type PlatformActions, PlatformProvider, usePlatform } from '../../rich-content/platform'
import { pageGlobals } from '../../shell/bridge/bridge'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { openArtifactFile, readArtifactBinary, readArtifactDataUrl, revealArtifactFile } from './artifact-files'
import { type ArtifactKind, type ArtifactView, getArtifactBadgeLabel, getArtifactDisplayTitle } from './artifact-view'
import { SessionArtifactMarkdownOverlay } from './document-reader'
import { SessionArtifactHtmlOverlay } from './html-preview'
import { SessionArtifactOpenOnlyOverlay } from './open-only-panel'
import { useArtifactTextContent } from './use-artifact-text'

export interface SessionArtifactPreviewOverlayProps {
  /** Nothing is shown without one. */
  artifact?: ArtifactView
  onClose: () => void
}

/** Shows a delivered file over the window, each kind in its own way. */
export const SessionArtifactPreviewOverlay = ({ artifact, onClose }: SessionArtifactPreviewOverlayProps) =>
  artifact && <ArtifactPreview key={artifact.id} artifact={artifact} onClose={onClose} />

/**
 * A kind listed here is never previewed: its entry supplies the icon and the reason that the panel
 * shows.
 */
const OPEN_ONLY: Partial<Record<ArtifactKind, { icon: ReactNode; description: string }>> = {
  spreadsheet: {
    icon: <FileSpreadsheet />,
    description: 'CSV / Excel 文件更适合用本地表格应用打开，可避免编码、列宽、公式或大文件渲染问题。',
  },
  file: { icon: <Files />, description: '此文件需要使用本地应用打开，当前不会将它作为文本读取。' },
  video: { icon: <FileVideo />, description: '视频文件需要使用本地播放器打开。' },
}

/**
 * Keyed by the artifact's id above, so another file mounts it anew and no state of the former one
 * carries over.
 */
function ArtifactPreview({ artifact, onClose }: { artifact: ArtifactView; onClose: () => void }) {
  const { content, jsonData, error, loading } = useArtifactTextContent(artifact)
  const host = usePlatform()
  // Kept while the artifact and the host are the same objects, so the loaders given to the viewers
  // don't change at each render.
  const { platform, openFile, loadDataUrl, loadBytes } = useMemo(() => actionsFor(artifact, host), [artifact, host])
  const { kind, language } = artifact
  // For viewers that draw plain content. The HTML overlay gets `content` and `loading` instead, as
  // it has a waiting state of its own.
  const shownContent = loading ? '正在读取文件…' : content
  const title = getArtifactDisplayTitle(artifact)
  // `filePath` may be just the title when the file has no path here. Opening still works on the
  // right file, because `openFile` ignores the path it is called with.
  const file = {
    open: true,
    onClose,
    filePath: artifact.path || artifact.title,
    title,
    badgeLabel: getArtifactBadgeLabel(kind),
    onOpenFile: openFile,
  }
  const overlay = { isOpen: true, onClose, filePath: title }

  // Comes after the hooks, which must run in the same order at each render whatever the kind.
  const openOnly = OPEN_ONLY[kind]
  if (openOnly) return <SessionArtifactOpenOnlyOverlay {...file} {...openOnly} />
  if (kind === 'markdown' || kind === 'text')
    return (
      <SessionArtifactMarkdownOverlay
        {...file}
        icon={<FileText />}
        content={shownContent}
        error={error}
        copyLabel={kind === 'markdown' ? '已复制 Markdown 内容' : '已复制文本内容'}
        onOpenUrl={openUrl}
      />
    )
  if (kind === 'html')
    return (
      <SessionArtifactHtmlOverlay
        open
        onClose={onClose}
        content={content}
        title={title}
        loading={loading}
        error={error}
      />
    )
  // What is left is `image`, `pdf`, `json`, `python` and `code`. The JSON viewer needs a parsed
  // value, and `null` is one, hence the comparison with undefined. JSON without a parsed value, or
  // with an error, is shown as code.
  return (
    <PlatformProvider actions={platform}>
      {kind === 'image' ? (
        <ImagePreviewOverlay {...overlay} title={artifact.title} loadDataUrl={loadDataUrl} />
      ) : kind === 'pdf' ? (
        <PDFPreviewOverlay {...overlay} loadPdfData={loadBytes} />
      ) : jsonData !== undefined && !error ? (
        <JSONPreviewOverlay {...overlay} theme="light" title={title} data={jsonData} />
      ) : (
        <CodePreviewOverlay
          {...overlay}
          theme="light"
          content={shownContent}
          language={language}
          mode="read"
          error={error}
        />
      )}
    </PlatformProvider>
  )
}

function actionsFor(artifact: ArtifactView, host: PlatformActions) {
  const openFile = () => tell(openArtifactFile(artifact), '打开文件失败')
  return {
    openFile,
    // Not wrapped in `tell`: a failed read rejects towards the viewer that asked for it, and no
    // toast is shown from here.
    loadDataUrl: () => readArtifactDataUrl(artifact),
    loadBytes: () => readArtifactBinary(artifact),
    // The views name the file by its title, which leads nowhere on the disk.
    platform: {
      ...host,
      onOpenFileExternal: openFile,
      // Like `openFile`, replaces the host's action after the spread; placed before it, the host's
      // own would win.
      onRevealInFinder: () => tell(revealArtifactFile(artifact), '打开文件夹失败'),
    },
  }
}

/**
 * Without `aiApi` the chain yields undefined, which `tell` accepts as work already done.
 */
const openUrl = (url: string) => tell(pageGlobals().aiApi?.openUrl(url), '打开链接失败')

/**
 * Resolves even when the work fails, so click handlers can call it without catching anything.
 */
async function tell(work: Promise<void> | undefined, failure: string) {
  try {
    await work
  } catch (error) {
    // `failure` names the action that failed, for `failureText` to use with the error.
    appToast.error(failureText(error, failure))
  }
}
