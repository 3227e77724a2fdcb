import { Braces } from 'lucide-react'
import { useMemo } from 'react'
import { t } from '../../shell/i18n'
import { deepParseJson } from '../blocks/deep-parse-json'
import { JsonTree } from '../blocks/json-tree'
import type { CodeTheme } from '../markdown/highlighter'
import { ContentFrame } from './content-frame'
import { PreviewOverlay } from './preview-overlay'

export interface JSONPreviewOverlayProps {
  isOpen: boolean
  onClose: () => void
  data: unknown
  filePath?: string
  title?: string
  theme?: CodeTheme
  /** Why the text could not be read. */
  error?: string
  embedded?: boolean
}

/** A JSON value as a tree that is open as a whole. */
export function JSONPreviewOverlay({
  isOpen,
  onClose,
  data,
  filePath,
  title = 'JSON',
  theme,
  error,
  embedded,
}: JSONPreviewOverlayProps) {
  const value = useMemo(() => asTree(deepParseJson(data)), [data])
  return (
    <PreviewOverlay
      isOpen={isOpen}
      onClose={onClose}
      embedded={embedded}
      typeBadge={{ icon: <Braces />, label: 'JSON', variant: 'blue' }}
      filePath={filePath}
      title={title}
      error={error ? { label: t('preview.parseError'), message: error } : undefined}
    >
      <ContentFrame title="JSON">
        <div className="overflow-x-auto p-4">
          <JsonTree value={value} theme={theme} />
        </div>
      </ContentFrame>
    </PreviewOverlay>
  )
}

/** A value without parts stands below a name that says so. */
function asTree(value: unknown): object {
  if (value === undefined || value === null) return { '(empty)': null }
  return typeof value === 'object' ? value : { '(root)': value }
}
