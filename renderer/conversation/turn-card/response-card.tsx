import { ListTodo } from 'lucide-react'
import { Markdown } from '../../rich-content/markdown/markdown'
import { usePacedText } from './paced-text'
import { ResponseActions, type ResponseActionsProps } from './response-actions'
import { useThrottledText } from './stream-display'
import { TEXTS } from './texts'

export interface ResponseCardProps extends Omit<ResponseActionsProps, 'isPlan' | 'time'> {
  variant?: 'response' | 'plan'
  onOpenUrl?: (url: string) => void
  onOpenFile?: (path: string) => void
  /** Off where one footer stands under the whole turn. */
  showFooter?: boolean
  /** The reader has been waiting for it, so it may appear from its beginning. */
  isNew?: boolean
}

/** An answer or a plan, as it is written and afterwards. */
export function ResponseCard({
  variant = 'response',
  onOpenUrl,
  onOpenFile,
  showFooter = true,
  isNew = false,
  ...actions
}: ResponseCardProps) {
  const { text, isStreaming } = actions
  const shownText = usePacedText(useThrottledText(text, isStreaming), isNew)
  const isGrowing = isStreaming || shownText !== text
  const isPlan = variant === 'plan'
  return (
    <div className="text-base" aria-busy={isGrowing || undefined}>
      {isPlan && (
        <div className="mb-1.5 flex items-center gap-1.5 font-medium text-sm text-success-text">
          <ListTodo className="size-3.5" />
          {TEXTS.plan}
        </div>
      )}
      <Markdown growing={isGrowing} onUrlClick={onOpenUrl} onFileClick={onOpenFile}>
        {shownText}
      </Markdown>
      {showFooter && (
        <div className="mt-1">
          <ResponseActions {...actions} isPlan={isPlan} />
        </div>
      )}
    </div>
  )
}
