import { type ReactNode, useEffect, useRef } from 'react'
import { Button } from '../actions/button'
import { cn } from '../cn'
import { Spinner } from '../page/spinner'

export interface LoadMoreProps {
  hasMore: boolean
  loading: boolean
  /** Why the last page did not come. It is then asked for by hand only. */
  error?: ReactNode
  /** Called as soon as the end of the list comes near. */
  onLoad: () => void
  moreText?: string
  loadingText?: string
  /** The last line of a complete list. */
  endText?: ReactNode
  className?: string
}

const AHEAD = '200px'

/** The last line of a list that comes in pages. */
export function LoadMore({
  hasMore,
  loading,
  error,
  onLoad,
  moreText = '滚动加载更多',
  loadingText = '加载中…',
  endText,
  className,
}: LoadMoreProps) {
  const line = useRef<HTMLDivElement>(null)
  const load = useRef(onLoad)
  useEffect(() => {
    load.current = onLoad
  })
  const waits = hasMore && !loading && !error
  useEffect(() => {
    if (!waits || !line.current) return
    // Watched anew after each page: if the line is still in view, the window was larger than the page.
    const watcher = new IntersectionObserver(([entry]) => entry?.isIntersecting && load.current(), {
      // The window's margin ends where a scrolling part of the page cuts the line off; that part needs its own.
      rootMargin: AHEAD,
      scrollMargin: AHEAD,
    })
    watcher.observe(line.current)
    return () => watcher.disconnect()
  }, [waits])

  return (
    <div
      ref={line}
      aria-live="polite"
      className={cn('flex min-h-12 items-center justify-center gap-2 text-muted-foreground text-xs', className)}
    >
      {loading ? (
        <>
          <Spinner decorative className="size-3.5" />
          {loadingText}
        </>
      ) : error ? (
        <>
          <span className="text-destructive-text">{error}</span>
          <Button variant="link" className="text-xs" onClick={onLoad}>
            重试
          </Button>
        </>
      ) : hasMore ? (
        <Button variant="link" className="font-normal text-muted-foreground text-xs" onClick={onLoad}>
          {moreText}
        </Button>
      ) : (
        endText
      )}
    </div>
  )
}
