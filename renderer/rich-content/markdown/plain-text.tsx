import { Fragment, type ReactNode } from 'react'
import { t } from '../../shell/i18n'
import { BlockBoundary } from '../blocks/block-boundary'

/** Says why the text or code that follows is not drawn. */
const TooLargeNote = () => <span className="too-large">{t('common.tooLarge')}</span>

/** Markdown as it was written. It may break every so often: an endless word is measured anew for each of its lines. */
export const PlainText = ({ text, tooLarge = false }: { text: string; tooLarge?: boolean }) => (
  <p className="plain-text">
    {tooLarge && <TooLargeNote />}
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
