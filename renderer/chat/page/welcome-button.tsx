/*
 * Describes a thing that a conversation can begin with, and draws it as a button with picture,
 * name and text. The click goes to the owner, which holds the item and decides what happens, so
 * short rows and the full dialog can share the button.
 */
import { ArrowRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { EllipsisText } from '../../ui'

/** A card or row that begins a conversation. */
export interface WelcomeItem {
  /**
   * Serves as the React key, so it has to be unique within one list.
   */
  key: string
  picture: ReactNode
  name: string
  text: string
  /**
   * Goes to the agent when the item is chosen; the button does not show it.
   */
  prompt: string
}

export type WelcomeListType = 'agents' | 'apps'

export interface WelcomeButtonProps {
  item: WelcomeItem
  onClick: () => void
}

export const WelcomeButton = ({ item, onClick }: WelcomeButtonProps) => (
  <button
    type="button"
    onClick={onClick}
    className="group/start @container flex min-w-0 items-center gap-3 rounded-lg border bg-background px-3 py-2.5 text-left shadow-card transition-colors hover:bg-hover active:bg-pressed"
  >
    <span className="flex size-8 shrink-0 items-center justify-center overflow-hidden rounded-md bg-foreground-5 text-muted-foreground [&>.lucide]:size-4">
      {item.picture}
    </span>
    <span className="min-w-0 flex-1">
      <EllipsisText className="font-medium">{item.name}</EllipsisText>
      <EllipsisText lines={2} className="text-balance text-muted-foreground text-xs">
        {item.text}
      </EllipsisText>
    </span>
    {/* In a narrow card its room belongs to the words. */}
    <ArrowRight className="@max-[13rem]:hidden size-4 shrink-0 text-foreground-30 transition-transform group-enabled/start:group-hover/start:translate-x-0.5" />
  </button>
)
