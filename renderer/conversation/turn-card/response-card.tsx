import { ListTodo } from 'lucide-react'
import { Markdown } from '../../rich-content/markdown/markdown'
import { ResponseActions, type ResponseActionsProps } from './response-actions'
import { useThrottledText } from './stream-display'
import { TEXTS } from './texts'

export interface ResponseCardProps extends Omit<ResponseActionsProps, 'isPlan' | 'time'> {
  variant?: 'response' | 'plan'
  onOpenUrl?: (url: string) => void
  onOpenFile?: (path: string) => void
  /** Off where one footer stands under the whole turn. */
  showFooter?: boolean
}

/** An answer or a plan, as it is written and afterwards. */
export function ResponseCard({
  variant = 'response',
  onOpenUrl,
  onOpenFile,
  showFooter = true,
  ...actions
}: ResponseCardProps) {
  const { text, isStreaming } = actions
  const shownText = useThrottledText(text, isStreaming)
  const isPlan = variant === 'plan'
  return (
    <div className="text-base">
      {isPlan && (
        <div className="mb-1.5 flex items-center gap-1.5 font-medium text-sm text-success-text">
          <ListTodo className="size-3.5" />
          {TEXTS.plan}
        </div>
      )}
      <Markdown growing={isStreaming} onUrlClick={onOpenUrl} onFileClick={onOpenFile}>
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
