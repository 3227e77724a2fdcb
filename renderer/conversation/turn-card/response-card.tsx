import { ListTodo } from 'lucide-react'
import type { AnnotationInputs } from '../../rich-content/annotations/annotation-inputs'
import { Markdown } from '../../rich-content/markdown/markdown'
import { usePacedText } from './paced-text'
import { ResponseActions, type ResponseActionsProps } from './response-actions'
import { ResponseAnnotations } from './response-annotations'
import { useThrottledText } from './stream-display'
import { TEXTS } from './texts'

export interface ResponseCardProps extends Omit<ResponseActionsProps, 'isPlan' | 'time'>, AnnotationInputs {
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
  ...props
}: ResponseCardProps) {
  const { text, isStreaming } = props
  const shownText = usePacedText(useThrottledText(text, isStreaming), isNew)
  const isGrowing = isStreaming || shownText !== text
  const isPlan = variant === 'plan'
  const markdown = (
    <Markdown growing={isGrowing} onUrlClick={onOpenUrl} onFileClick={onOpenFile}>
      {shownText}
    </Markdown>
  )
  return (
    <div className="text-base" aria-busy={isGrowing || undefined}>
      {isPlan && (
        <div className="mb-1.5 flex items-center gap-1.5 font-medium text-sm text-success-text">
          <ListTodo className="size-3.5" />
          {TEXTS.plan}
        </div>
      )}
      {/* A conversation has a thousand cards, and one without annotations pays nothing for them. */}
      {props.onAddAnnotation || props.annotations?.length ? (
        <ResponseAnnotations {...props} isStreaming={isGrowing}>
          {markdown}
        </ResponseAnnotations>
      ) : (
        markdown
      )}
      {showFooter && (
        <div className="mt-1">
          <ResponseActions {...props} isPlan={isPlan} />
        </div>
      )}
    </div>
  )
}
