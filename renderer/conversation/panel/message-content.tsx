/*
 * Renders a user's message as React nodes: the content is split into pieces, plain ones go out as
 * strings and each mention becomes a chip with an icon and a label. React escapes the strings, so
 * markup in a message shows as characters. Chips for artifacts also get a context menu, fed by the
 * handlers in `actions`.
 */
import type { ReactNode } from 'react'
import { MOST_MENTIONS } from '../../rich-content/drawing-budget'
import { t } from '../../shell/i18n'
import { usePageState } from '../../shell/stores/page-store'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import { ArtifactContextMenu } from '../artifacts/artifact-menu'
import type { ArtifactActions } from './artifact-actions'
import { getMentionIconSvg, isRenderableMentionIcon } from './mention-icons'
import { type MentionPart, splitMentions } from './mention-parts'
import { artifactMentionToView } from './message-artifacts'

const NO_NAMES: ReadonlyMap<string, string> = new Map()

/** What the user wrote, as plain text, with chips for what it refers to. */
export function renderMessageContent(
  content: string,
  actions: ArtifactActions = {},
  skillNameBySlug = NO_NAMES,
): ReactNode {
  const parts = splitMentions(content, skillNameBySlug)
  const mentions = parts.filter(part => !('text' in part)).length
  if (mentions === 0) return content
  // Each chip subscribes to the store, so a message with too many gets none: a notice, then the
  // text with its tokens as written. A count equal to the limit still gets chips.
  if (mentions > MOST_MENTIONS)
    return (
      <>
        <span className="block select-none text-muted-foreground text-sm">{t('common.tooLarge')}</span>
        {content}
      </>
    )
  // A part's place is its offset in the content, so no two chips share a key. In 'by [agent:x]'
  // the chip has key 3.
  return (
    <span>
      {parts.map(part => ('text' in part ? part.text : <Mention key={part.place} mention={part} actions={actions} />))}
    </span>
  )
}

function Mention({ mention, actions }: { mention: MentionPart; actions: ArtifactActions }) {
  const { kind, label, hint, artifact } = mention
  // Messages of others arrive as well, and an address in one would be asked for at once. An app's code is its hint.
  const icon = usePageState(workSpaceStore, ({ appItems }) =>
    kind === 'app' ? appItems.find(({ code }) => code === hint)?.icon : undefined,
  )
  // An icon that fails the check gives way to the drawing for the kind.
  const chip = (
    <span
      title={hint}
      className="mx-px inline-flex max-w-full items-center gap-1 whitespace-nowrap align-bottom font-semibold text-brand-text"
    >
      {isRenderableMentionIcon(icon) ? (
        <img src={icon} alt="" draggable={false} className="size-3.5 shrink-0 rounded-sm object-cover" />
      ) : (
        <span
          aria-hidden
          className="inline-flex size-3.5 shrink-0 [&_svg]:size-full"
          // biome-ignore lint/security/noDangerouslySetInnerHtml: our own drawing, with nothing of the message in it.
          dangerouslySetInnerHTML={{ __html: getMentionIconSvg(kind) }}
        />
      )}
      <span className="truncate">{label}</span>
    </span>
  )
  // Only artifact mentions carry `artifact`; chips of other kinds have no file to act on and end
  // here.
  if (!artifact) return chip
  return (
    <ArtifactContextMenu
      artifact={artifactMentionToView(artifact, actions.sessionId)}
      onAddToDialog={actions.onArtifactAddToDialog}
      onAddToKnowledgeBase={actions.onArtifactAddToKnowledgeBase}
    >
      {chip}
    </ArtifactContextMenu>
  )
}
