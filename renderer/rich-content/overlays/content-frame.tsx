import type { ReactNode } from 'react'
import { cn } from '../../ui'

export interface ContentFrameProps {
  title?: string
  /** The widest it gets when its content does not decide. */
  maxWidth?: number
  /** The narrowest it gets when its content decides. */
  minWidth?: number
  /** Whether it is as wide as its content. */
  fitContent?: boolean
  /** Panels beside the frame, as tall as it is. */
  leftSidebar?: ReactNode
  rightSidebar?: ReactNode
  children?: ReactNode
}

/** The card in the middle of a full-window view. */
export const ContentFrame = ({
  title,
  maxWidth = 850,
  minWidth,
  fitContent = false,
  leftSidebar,
  rightSidebar,
  children,
}: ContentFrameProps) => (
  <div className="flex w-full justify-center p-6">
    <div
      className={cn('relative min-w-0', fitContent ? 'w-fit max-w-full' : 'w-full')}
      // The card never gets wider than its place, whatever it asks for.
      style={fitContent ? { minWidth: minWidth && `min(${minWidth}px, 100%)` } : { maxWidth }}
    >
      {leftSidebar && <div className="absolute inset-y-0 right-full mr-4 overflow-y-auto">{leftSidebar}</div>}
      <section
        aria-label={title}
        className="flex min-h-80 flex-col overflow-hidden rounded-2xl bg-background shadow-[0_12px_40px_rgb(0_0_0/14%),0_0_0_1px_var(--border)]"
      >
        {title && (
          <h2 className="shrink-0 select-none border-b py-2.5 text-center font-semibold text-muted-foreground text-xs tracking-wider">
            {title}
          </h2>
        )}
        <div className="flex min-h-0 flex-1 flex-col">{children}</div>
      </section>
      {rightSidebar && <div className="absolute inset-y-0 left-full ml-4 overflow-y-auto">{rightSidebar}</div>}
    </div>
  </div>
)
