import { type CSSProperties, type Ref, useEffect, useRef } from 'react'
import { cn } from '../cn'
import { injectHtmlBaseTarget, refuseNetwork } from './outside-document'

export interface SandboxedFrameProps {
  /** The document's text. */
  html: string
  title: string
  /** Whether it may load pictures from the network, as the user has agreed to. */
  networkPictures?: boolean
  /** Escape inside the document; the window around it hears no keys from there. */
  onEscape?: () => void
  /** The document is drawn and can be measured. */
  onLoad?: (frame: HTMLIFrameElement) => void
  ref?: Ref<HTMLIFrameElement>
  style?: CSSProperties
  className?: string
}

/** The one frame for documents that we did not write: no script of theirs runs, and no link replaces our page. */
export function SandboxedFrame({
  html,
  title,
  networkPictures = false,
  onEscape,
  onLoad,
  className,
  ...props
}: SandboxedFrameProps) {
  const escapeHandler = useRef(onEscape)
  useEffect(() => {
    escapeHandler.current = onEscape
  })
  const withBase = injectHtmlBaseTarget(html)
  return (
    <iframe
      {...props}
      title={title}
      sandbox="allow-same-origin allow-top-navigation-by-user-activation"
      srcDoc={networkPictures ? withBase : refuseNetwork(withBase)}
      onLoad={event => {
        const frame = event.currentTarget
        frame.contentDocument?.addEventListener('keydown', key => {
          if (key.key === 'Escape') escapeHandler.current?.()
        })
        onLoad?.(frame)
      }}
      className={cn('block w-full border-0 bg-white', className)}
    />
  )
}
