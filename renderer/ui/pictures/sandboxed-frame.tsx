import { type CSSProperties, useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { decodeUriText } from '../../../common/decode-uri-text'
import { cn } from '../cn'
import { prepareOutsideDocument } from './outside-document'

export interface SandboxedFrameProps {
  /** The document's text. */
  html: string
  title: string
  /** The hosts from which it may load pictures, as the user has agreed to. */
  pictureHosts?: readonly string[]
  /** Escape inside the document; the window around it hears no keys from there. */
  onEscape?: () => void
  /** The document is drawn and can be measured. */
  onLoad?: (frame: HTMLIFrameElement) => void
  style?: CSSProperties
  className?: string
}

const NO_HOSTS: readonly string[] = []

/** The one frame for documents that we did not write: no script of theirs runs, and no link replaces our page. */
export function SandboxedFrame({
  html,
  title,
  pictureHosts = NO_HOSTS,
  onEscape,
  onLoad,
  className,
  ...props
}: SandboxedFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  const escapeHandler = useRef(onEscape)
  useEffect(() => {
    escapeHandler.current = onEscape
  })
  const hosts = pictureHosts.join(' ')
  const source = useMemo(() => prepareOutsideDocument(html, hosts), [html, hosts])

  // A slow picture holds back the load event, and links can be clicked before. A plain effect may come so late
  // that the document from before is the new one already.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another source is another document.
  useLayoutEffect(() => {
    const before = frame.current?.contentDocument
    let request = 0
    const attach = () => {
      cancelAnimationFrame(request)
      const document = frame.current?.contentDocument
      if (!document || document === before) {
        request = requestAnimationFrame(attach)
        return
      }
      window.removeEventListener('blur', attach)
      document.addEventListener('click', followLink)
      document.addEventListener('keydown', key => {
        if (key.key === 'Escape') escapeHandler.current?.()
      })
    }
    // On a busy machine a click into the document can come before the next frame. It takes the focus from our window.
    window.addEventListener('blur', attach)
    attach()
    return () => {
      cancelAnimationFrame(request)
      window.removeEventListener('blur', attach)
    }
  }, [source])

  return (
    <iframe
      {...props}
      ref={frame}
      title={title}
      sandbox="allow-same-origin allow-top-navigation-by-user-activation"
      srcDoc={source}
      onLoad={event => onLoad?.(event.currentTarget)}
      className={cn('block w-full border-0 bg-white', className)}
    />
  )
}

/**
 * Web addresses ask for the whole window, whose shell hands them to the user's browser. All others would lead to our
 * own pages, also those that mean a place in the document.
 */
function followLink(event: MouseEvent) {
  // The document has classes of its own, so `instanceof` says nothing.
  const link = (event.target as Element | null)?.closest('a, area')
  const address = (link?.getAttribute('href') ?? link?.getAttribute('xlink:href'))?.trim()
  if (!link || address === undefined) return
  if (/^(?:https?:|mailto:)/i.test(address)) {
    // Mails ask for new windows, which the frame may not open.
    link.setAttribute('target', '_top')
    return
  }
  event.preventDefault()
  if (address.startsWith('#')) link.ownerDocument.getElementById(decodeUriText(address.slice(1)))?.scrollIntoView()
}
