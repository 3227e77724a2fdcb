import type { CSSProperties, MouseEvent } from 'react'
import { cn } from '../../ui'
import type { Diagram } from './draw-diagram'

/** The picture itself. Its links tell the answer around it, and never lead the window away. */
export const DrawnDiagram = ({
  diagram,
  className,
  style,
}: {
  diagram: Diagram
  className?: string
  style?: CSSProperties
}) => (
  // biome-ignore lint/a11y/useKeyWithClickEvents: links take keys by themselves.
  <figure
    aria-label={`图表：${diagram.words}`}
    className={cn('[&>svg]:block [&>svg]:size-full', className)}
    style={{ width: diagram.width, height: diagram.height, ...style }}
    onClick={keepWindow}
    onAuxClick={keepWindow}
    // biome-ignore lint/security/noDangerouslySetInnerHtml: drawn in strict mode, which writes all foreign text as text.
    dangerouslySetInnerHTML={{ __html: diagram.svg }}
  />
)

const keepWindow = (event: MouseEvent) => {
  if (isLink(event.target)) event.preventDefault()
}

export const isLink = (target: EventTarget) => target instanceof Element && target.closest('a') !== null
