/*
 * Shows the end of a path as a badge and gathers the actions for which the platform has a
 * callback. With none it is a plain label; otherwise the same entries serve the menu on the badge
 * and the context menu.
 */
import { ExternalLink, FolderOpen } from 'lucide-react'
import { ContextMenu, Menu, type MenuEntry } from '../../../ui'
import { usePlatform } from '../../platform'
import { PreviewHeaderBadge } from './preview-header-badge'

/** A file's name and folder, with what the host lets one do with it. */
export function FilePathBadge({ filePath }: { filePath: string }) {
  const { onOpenFileExternal, onRevealInFinder, fileManagerName } = usePlatform()
  // 'src/ui/button.tsx' becomes 'ui/button.tsx', and a bare name stays whole. The tooltip keeps
  // the full path.
  const label = filePath.split('/').slice(-2).join('/')
  const entries: MenuEntry[] = []
  if (onOpenFileExternal)
    entries.push({ label: 'Open', icon: <ExternalLink />, onSelect: () => onOpenFileExternal(filePath) })
  if (onRevealInFinder)
    entries.push({
      label: `Reveal in ${fileManagerName || 'Finder'}`,
      icon: <FolderOpen />,
      onSelect: () => onRevealInFinder(filePath),
    })
  if (entries.length === 0) return <PreviewHeaderBadge label={label} title={filePath} shrinkable />
  return (
    <ContextMenu entries={entries}>
      <span className="inline-flex min-w-0">
        <Menu
          align="center"
          entries={entries}
          trigger={<PreviewHeaderBadge label={label} title={filePath} aria-haspopup="menu" />}
        />
      </span>
    </ContextMenu>
  )
}
