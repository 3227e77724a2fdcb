/*
 * Draws an icon button that hands its text to `useCopy` and swaps both icon and label while
 * `copied` is true. An empty text or a failed copy brings no confirmation.
 */
import { Check, Copy } from 'lucide-react'
import { t } from '../../../shell/i18n'
import { cn, IconButton } from '../../../ui'
import { useCopy } from './use-copy'

/** Copies a text and says so for a moment. */
export function CopyButton({
  content,
  title = t('common.copy'),
  className,
}: {
  content: string
  title?: string
  className?: string
}) {
  const { copied, copy } = useCopy()
  return (
    <IconButton
      label={copied ? t('common.copied') : title}
      icon={copied ? <Check className="text-success" /> : <Copy />}
      onClick={() => copy(content)}
      className={cn('[&_svg]:size-3.5', className)}
    />
  )
}
