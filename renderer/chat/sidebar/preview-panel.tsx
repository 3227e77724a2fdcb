/*
 * Shows the open files as tabs and the active one below them, under a header of actions. ShownFile
 * obtains the text once and gives it to both the copy button and the preview, so both work from
 * the same content. Nothing here decides which tab is active: choosing and closing go out through
 * callbacks, and the panel follows the artifact that comes back in as a prop.
 */
import { Check, ChevronLeft, Copy, FolderOpen, Plus, Sparkles } from 'lucide-react'
import { Tabs } from 'radix-ui'
import { useEffect, useState } from 'react'
import { openArtifactFile } from '../../conversation/artifacts/artifact-files'
import {
  type ArtifactView,
  getArtifactDisplayTitle,
  isArtifactAvailable,
} from '../../conversation/artifacts/artifact-view'
import { copyText } from '../../conversation/artifacts/copy-text'
import { ArtifactPreviewContent, type PreviewSurroundings } from '../../conversation/artifacts/preview-content'
import { useArtifactTextContent } from '../../conversation/artifacts/use-artifact-text'
import { appToast } from '../../shell/feedback/toast'
import { Button, IconButton } from '../../ui'
import { ContextSidebarPreviewTabs } from './preview-tabs'
import { ArtifactKindIcon, ArtifactSizeLine, actOrTell, type SidebarArtifactActions } from './sidebar-artifact'

/**
 * How long the tick stays after a copy, in milliseconds.
 */
const COPIED_MS = 2000

interface ShownFileProps extends PreviewSurroundings {
  /** That of the active tab. */
  artifact: ArtifactView
  actions: SidebarArtifactActions
}

interface ContextSidebarPreviewPanelProps extends ShownFileProps {
  previewTabs: readonly ArtifactView[]
  onBackToList: () => void
  onActivateTab: (tabId: string) => void
  onCloseTab: (tabId: string) => void
}

/** The open files, and one of them shown. */
export function ContextSidebarPreviewPanel(props: ContextSidebarPreviewPanelProps) {
  // What remains in shown is what ShownFile needs: the artifact, the actions and the surroundings
  // of the preview.
  const { previewTabs, onBackToList, onActivateTab, onCloseTab, ...shown } = props
  // Serves as the value of the tabs and as the key of the content. The key mounts ShownFile anew
  // for each file, so state such as the tick of the copy button doesn't carry over to the next
  // one.
  const { id } = shown.artifact
  return (
    <Tabs.Root value={id} onValueChange={onActivateTab} className="flex min-h-0 flex-1 flex-col">
      <div className="flex h-9 shrink-0 items-center gap-1.5 px-2">
        <Button variant="ghost" size="sm" icon={<ChevronLeft />} className="shrink-0 pl-1" onClick={onBackToList}>
          产物列表
        </Button>
        <span aria-hidden className="h-4 w-px shrink-0 bg-border" />
        <ContextSidebarPreviewTabs tabs={previewTabs} activeTabId={id} actions={shown.actions} onClose={onCloseTab} />
      </div>
      <Tabs.Content key={id} value={id} tabIndex={-1} className="flex min-h-0 flex-1 flex-col outline-none">
        <ShownFile {...shown} />
      </Tabs.Content>
    </Tabs.Root>
  )
}

function ShownFile({ artifact, actions, ...surroundings }: ShownFileProps) {
  // Called here and not in the preview, because the copy button in the header needs the text too.
  const text = useArtifactTextContent(artifact)
  const title = getArtifactDisplayTitle(artifact)
  // Both are optional, and each button is drawn only if its callback was given.
  const { onArtifactModifyInDialog, onArtifactAddToDialog } = actions
  // A turn that refers to a file that isn't there fails.
  const isAbsent = !isArtifactAvailable(artifact)
  return (
    <>
      <header className="flex h-14 shrink-0 items-center gap-0.5 border-b pr-3 pl-4">
        <ArtifactKindIcon artifact={artifact} size={24} />
        <div className="mx-2 min-w-0 flex-1">
          <h2 title={title} className="truncate font-medium">
            {title}
          </h2>
          <ArtifactSizeLine artifact={artifact} />
        </div>
        <CopyButton artifact={artifact} content={text.content} />
        {onArtifactModifyInDialog && (
          <IconButton
            label="基于此产物修改"
            icon={<Sparkles />}
            disabled={isAbsent}
            onClick={() => onArtifactModifyInDialog(artifact)}
          />
        )}
        {onArtifactAddToDialog && (
          <IconButton
            label="引用到对话"
            icon={<Plus />}
            disabled={isAbsent}
            onClick={() => actOrTell(onArtifactAddToDialog, artifact, '添加引用失败')}
          />
        )}
        <IconButton
          label="本地打开"
          icon={<FolderOpen />}
          onClick={() => actOrTell(openArtifactFile, artifact, '打开文件失败')}
        />
      </header>
      <ArtifactPreviewContent artifact={artifact} text={text} {...surroundings} />
    </>
  )
}

/** Of a file without text it copies the path. */
function CopyButton({ artifact, content }: { artifact: ArtifactView; content: string }) {
  // A time and not a flag, so that each copy is a new value and starts the effect again. Copies at
  // 0 and 1500 ms keep the tick until 3500 ms, not 2000.
  const [copiedAt, setCopiedAt] = useState<number>()
  useEffect(() => {
    if (!copiedAt) return
    const timer = setTimeout(() => setCopiedAt(undefined), COPIED_MS)
    // Clears the timer of an earlier copy, which would otherwise take the newer tick away too
    // soon, and the one still running when the button is unmounted.
    return () => clearTimeout(timer)
  }, [copiedAt])

  const copy = async () => {
    // path is preferred and relativePath steps in if it is empty.
    const path = artifact.path || artifact.relativePath || ''
    // Empty content counts as no text. Only when there is no path either does the user get a
    // warning, and nothing is copied.
    if (!content && !path) return appToast.warning('该产物暂无文本内容可复制')
    const copying = content ? copyText(content, '已复制产物内容') : copyText(path, '已复制文件路径', '复制路径失败')
    // The tick appears only if copyText reports success, so a failed copy leaves the button as it
    // was.
    if (await copying) setCopiedAt(Date.now())
  }
  return (
    <IconButton
      label="复制内容"
      tooltip={copiedAt ? '已复制' : '复制内容'}
      icon={copiedAt ? <Check className="text-success" /> : <Copy />}
      onClick={copy}
    />
  )
}
