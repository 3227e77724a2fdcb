import { Fragment, type ReactNode } from 'react'
import { BlockBoundary } from '../blocks/block-boundary'

/** Markdown as it was written. It may break every so often: an endless word is measured anew for each of its lines. */
export const PlainText = ({ text }: { text: string }) => (
  <p className="plain-text">
    {Array.from(text.matchAll(/.{1,200}\S{0,30}/gsu), ({ index, 0: piece }) => (
      <Fragment key={index}>
        {piece}
        <wbr />
      </Fragment>
    ))}
  </p>
)

/** Shows the text as it was written when its view throws. */
export const TextBoundary = ({ text, children }: { text: string; children: ReactNode }) => (
  <BlockBoundary name="text" code={text} fallback={<PlainText text={text} />}>
    {children}
  </BlockBoundary>
)
