import { Check, Copy } from 'lucide-react'
import { useEffect, useState } from 'react'
import { t } from '../../../shell/i18n'
import { cn, IconButton } from '../../../ui'

const SHOWN_FOR = 2_000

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
  const [copies, setCopies] = useState(0)
  useEffect(() => {
    if (copies === 0) return
    const timer = setTimeout(() => setCopies(0), SHOWN_FOR)
    return () => clearTimeout(timer)
  }, [copies])
  const copy = async () => {
    try {
      await navigator.clipboard.writeText(content)
      setCopies(count => count + 1)
    } catch (error) {
      console.error('Failed to copy:', error)
    }
  }
  return (
    <IconButton
      label={copies ? t('common.copied') : title}
      icon={copies ? <Check className="text-success" /> : <Copy />}
      onClick={copy}
      className={cn('[&_svg]:size-3.5', className)}
    />
  )
}
