import { useState } from 'react'
import { Markdown } from '../../rich-content/markdown/markdown'
import { createDesktopPlatformActions } from '../../rich-content/platform'

/** A stranger has written it, so its links lead to the web and never to files of this machine. */
export function UsageGuide({ text }: { text: string }) {
  const [{ onOpenUrl }] = useState(createDesktopPlatformActions)
  return <Markdown onUrlClick={onOpenUrl}>{text}</Markdown>
}
