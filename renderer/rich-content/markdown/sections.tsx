/*
 * Draws sections of a Markdown text so that they fold under their headings. Section takes id and
 * level from its data attributes and asks the context which ids are folded; without a host, or
 * without both attributes, it stays a plain div. No fold state is kept here: a click only reports
 * the id, and the host has to hand down a changed set.
 */
import { ChevronRight } from 'lucide-react'
import { AnimatePresence, motion } from 'motion/react'
import { Children, type ComponentProps, createContext, type ReactNode, useContext } from 'react'
import { cn } from '../../ui'

export interface CollapsibleMarkdown {
  collapsedSections: ReadonlySet<string>
  toggleSection: (id: string) => void
}

/** A host that lets headings be folded keeps here which ones are. */
export const CollapsibleMarkdownContext = createContext<CollapsibleMarkdown | null>(null)
export const useCollapsibleMarkdown = () => useContext(CollapsibleMarkdownContext)

/** A division, or a section that folds when the host remembers that. */
export function Section(props: ComponentProps<'div'>) {
  const folding = useCollapsibleMarkdown()
  const { 'data-section-id': id, 'data-heading-level': level } = props as Record<string, unknown>
  if (!folding || !id || !level) return <div {...props} />
  return (
    <CollapsibleSection
      sectionId={String(id)}
      headingLevel={Number(level)}
      isCollapsed={folding.collapsedSections.has(String(id))}
      onToggle={folding.toggleSection}
    >
      {props.children}
    </CollapsibleSection>
  )
}

interface CollapsibleSectionProps {
  sectionId: string
  headingLevel: number
  isCollapsed: boolean
  onToggle: (id: string) => void
  children?: ReactNode
}

export function CollapsibleSection({
  sectionId,
  headingLevel,
  isCollapsed,
  onToggle,
  children,
}: CollapsibleSectionProps) {
  // Levels 5 and 6 get no wrapper at all, so their heading and content stand directly in the
  // surrounding section.
  if (headingLevel > 4) return children
  // A line break between blocks is a child too. Were it kept, a heading with nothing below it
  // would seem to have content to fold.
  const [heading, ...content] = Children.toArray(children).filter(child => child !== '\n')
  const canFold = content.length > 0
  // The button has no handler of its own: its click, also one made by keys, bubbles to the div
  // around it. A second handler there would call onToggle twice.
  return (
    <div className="markdown-section" data-section-id={sectionId} data-heading-level={headingLevel}>
      {/* The heading keeps its role; the button beside it says what a click does. */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the button takes the keys. */}
      <div
        className={cn('group relative', canFold && 'cursor-pointer')}
        onClick={canFold ? () => onToggle(sectionId) : undefined}
      >
        <motion.button
          type="button"
          aria-label={headingText(heading)}
          aria-expanded={!isCollapsed}
          hidden={!canFold}
          initial={false}
          animate={{ rotate: isCollapsed ? 0 : 90 }}
          transition={{ type: 'spring', stiffness: 300, damping: 25 }}
          className={cn(
            'absolute top-1/2 -left-5 -mt-2 size-4 text-muted-foreground focus-visible:opacity-100 group-hover:opacity-100',
            !isCollapsed && 'opacity-0',
          )}
        >
          <ChevronRight className="size-4" />
        </motion.button>
        {heading}
      </div>
      <AnimatedCollapsibleContent isOpen={!isCollapsed}>{content}</AnimatedCollapsibleContent>
    </div>
  )
}

/**
 * Closed content is unmounted once its exit animation ends, so state inside it is lost. What is
 * open at the first drawing appears without animation.
 */
export const AnimatedCollapsibleContent = ({ isOpen, children }: { isOpen: boolean; children?: ReactNode }) => (
  <AnimatePresence initial={false}>
    {isOpen && (
      <motion.div
        initial={{ height: 0, opacity: 0 }}
        animate={{ height: 'auto', opacity: 1 }}
        exit={{ height: 0, opacity: 0 }}
        transition={{ duration: 0.2, ease: 'easeInOut' }}
        className="overflow-hidden"
      >
        {children}
      </motion.div>
    )}
  </AnimatePresence>
)

/**
 * Goes down through the children to collect the button's label: "Run " and a code element holding
 * "ls" give "Run ls". An element without children adds nothing.
 */
function headingText(heading: ReactNode): string {
  if (typeof heading === 'string') return heading
  if (Array.isArray(heading)) return heading.map(headingText).join('')
  const inner = heading && typeof heading === 'object' && 'props' in heading ? heading.props : undefined
  return inner && typeof inner === 'object' && 'children' in inner ? headingText(inner.children as ReactNode) : ''
}
