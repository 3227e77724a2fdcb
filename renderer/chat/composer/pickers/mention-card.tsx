/*
 * Draws one option of a picker and reports pointing and pressing through callbacks; the highlight
 * itself is owned by the list's caller. The picture depends on the item's type. Apps and agents
 * bring their own icon, which IconOrSign shows as an image or as a short sign, with a drawn
 * fallback when it is neither.
 */
import { Sparkles } from 'lucide-react'
import type { ReactNode } from 'react'
import { FileIcon } from '../../../conversation/artifacts/file-icon'
import { AgentAvatar } from '../../../conversation/cards/agent-avatar'
import { AppGlyph } from '../../../shell/app-glyph'
import { isPictureAddress } from '../../../shell/picture-address'
import { Avatar, cn } from '../../../ui'
import type { MentionItem } from './mention-items'

export interface MentionCardProps {
  /**
   * Must be the id that rowId builds for this place, because showRow looks the element up by it.
   */
  id: string
  item: MentionItem
  highlighted: boolean
  onHighlight: () => void
  onPick: () => void
}

export const MentionCard = ({ id, item, highlighted, onHighlight, onPick }: MentionCardProps) => (
  <div
    id={id}
    role="option"
    tabIndex={-1}
    aria-selected={highlighted}
    title={item.description}
    // A list that scrolls below a resting pointer has not been pointed at.
    onPointerMove={event => (event.movementX || event.movementY) && onHighlight()}
    // At the press: the list may be gone before the button comes up.
    onMouseDown={event => event.button === 0 && onPick()}
    className={cn(
      'flex cursor-default select-none items-center gap-2.5 rounded-md px-2 py-1.5 outline-none',
      highlighted && 'bg-hover',
    )}
  >
    <span aria-hidden className="flex size-6 shrink-0 items-center justify-center text-muted-foreground">
      <MentionAvatar item={item} />
    </span>
    <span className="min-w-0 flex-1">
      <span className="block truncate text-sm">{item.label}</span>
      <span className="block truncate text-muted-foreground text-xs">{item.description}</span>
    </span>
  </div>
)

/**
 * There is no default case, so a new item type needs its own picture here.
 */
function MentionAvatar({ item }: { item: MentionItem }): ReactNode {
  switch (item.type) {
    case 'artifact':
      return <FileIcon artifactKind={item.artifact.kind} size={20} />
    case 'skill':
      return <Sparkles className="size-4" />
    case 'app':
      return <IconOrSign name={item.label} icon={item.app.appIcon} fallback={<AppGlyph size={16} />} />
    case 'agent': {
      const { name, icon } = item.agent.manifest
      const avatar = <AgentAvatar name={name} slug={item.agent.slug} size={24} />
      // An icon in the manifest that is not a string counts as none and leads to the avatar.
      return <IconOrSign name={name} icon={typeof icon === 'string' ? icon : undefined} fallback={avatar} />
    }
  }
}

function IconOrSign({ name, icon, fallback }: { name: string; icon?: string | null; fallback: ReactNode }) {
  // The address is tested first; only what is not a picture can be shown as text.
  if (isPictureAddress(icon)) return <Avatar name={name} src={icon} size={24} />
  return getShortIconText(icon) ?? fallback
}

/** A sign such as an emoji, or a word of up to three letters. */
export function getShortIconText(icon: string | null | undefined): string | undefined {
  // An icon of blanks becomes an empty string here and ends as undefined, so the `??` in
  // IconOrSign reaches the fallback.
  const text = icon?.trim()
  // Spreading counts code points, not UTF-16 units: "👍" has length 2 but counts as 1. "PDF" passes
  // with 3 and "Apps" fails with 4. An emoji joined from several others counts each part and each
  // joiner, so a family of three makes 5 and is refused.
  return text && !isPictureAddress(text) && [...text].length <= 3 ? text : undefined
}
