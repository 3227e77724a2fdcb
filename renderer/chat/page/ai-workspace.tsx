/*
 * Creates the chat object for one partner on mount, starts it, passes it an entry request if there
 * is one, and shows a waiting notice while the partner wakes. After that the same chat object goes
 * down to the top bar, message area, composer, sidebar and dialogs, while the open conversation
 * itself is read from the shared task store. A conversation that is still new gets the greeting in
 * place of the messages, with the composer kept mounted through that change. Ctrl+N or Cmd+N
 * begins a new conversation while the workspace is shown.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { useAITaskStore } from '../../conversation/store/task-store'
import { usePageState } from '../../shell/stores/page-store'
import { cn, ErrorNote, Spinner } from '../../ui'
import { ComposerArea } from './composer-area'
import { ConversationArea } from './conversation-area'
import { FloatingParts } from './floating-parts'
import type { EntryRequest } from './model/entry-requests'
import { SidebarArea } from './sidebar-area'
import { handleEntryRequest } from './state/entry-request'
import { createPartnerChat, type PartnerChat } from './state/partner-chat'
import { TopBar } from './top-bar'
import { useIsNewConversation } from './use-open-conversation'
import { WelcomeView } from './welcome-view'

export interface AIWorkspaceProps {
  wkpCode: string
  /**
   * Read only when the chat is created, so a later value has no effect on a mounted page.
   */
  sessionId?: string
  request?: EntryRequest
  onRequestUsed: (request: EntryRequest) => void
}

/** The page on which a user works with one partner. Another partner needs another key. */
export function AIWorkspace({ wkpCode, sessionId, request, onRequestUsed }: AIWorkspaceProps) {
  // The initializer runs on mount and not on later renders, so a changed `wkpCode` would leave the
  // old partner's chat in place. A request present at that moment makes the chat begin anew.
  const [chat] = useState(() => createPartnerChat(wkpCode, { sessionId, beginsAnew: request !== undefined }))
  // What `start` returns becomes the cleanup of this effect. It stands above the request effect
  // because React runs effects in the order they are declared, and the request needs a started
  // chat.
  useEffect(() => chat.start(), [chat])
  // Gives the effect below the latest callback without making it a dependency. Otherwise a parent
  // that passes a new function on each render would have the same request handled again.
  const forget = useEffectEvent(onRequestUsed)
  useEffect(() => {
    if (request) return handleEntryRequest(chat, request, () => forget(request))
  }, [chat, request])
  const isWaking = usePageState(chat.partner, state => state.isWaking)
  return isWaking ? <Waking /> : <Workspace chat={chat} />
}

/** Shows only when it lasts, since most partners are awake within some frames. */
const Waking = () => (
  <div className="fade-in-0 fill-mode-both flex h-full animate-in flex-col items-center justify-center gap-3 text-muted-foreground delay-300">
    <Spinner decorative className="text-2xl" />
    <p role="status">正在唤醒数字人…</p>
  </div>
)

/**
 * While new, the free height is shared 1 to 0.8 between the part above the composer and the spacer
 * below it: of 900 free pixels, 500 go above and 400 below. Later the spacer stops growing and the
 * composer moves to the bottom.
 */
function Workspace({ chat }: { chat: PartnerChat }) {
  const isNew = useIsNewConversation()
  useNewConversationKey(chat)
  return (
    <div data-drop-host className="relative flex h-full min-h-0">
      <div className="@container isolate flex min-w-0 flex-1 flex-col">
        <TopBar chat={chat} />
        <StoreError />
        <div className={cn('min-h-0', isNew ? 'flex flex-auto flex-col justify-end overflow-y-auto' : 'flex-1')}>
          {isNew ? <WelcomeView chat={chat} /> : <ConversationArea chat={chat} />}
        </div>
        <ComposerArea chat={chat} isNew={isNew} />
        {/* Holds greeting and composer in the middle until the conversation needs the room. */}
        <div className={cn('shrink transition-[flex-grow] duration-200 ease-out', isNew ? 'grow-[0.8]' : 'grow-0')} />
      </div>
      <SidebarArea chat={chat} />
      <FloatingParts chat={chat} />
    </div>
  )
}

function StoreError() {
  const error = useAITaskStore(state => state.error)
  return error && <ErrorNote className="mx-auto mb-2 w-[calc(100%-48px)] max-w-190">{error}</ErrorNote>
}

/** Dialogs hide all behind them from screen readers. */
const isBehindDialog = () => Boolean(document.querySelector('[data-drop-host]')?.closest('[aria-hidden="true"]'))

/**
 * Listens on the window, so the focus may be anywhere on the page. With Caps Lock on, the key
 * arrives as "N" and still counts, while Ctrl+Shift+N is left to the browser. Behind a dialog the
 * key press is swallowed but opens nothing.
 */
function useNewConversationKey(chat: PartnerChat) {
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      const { key, ctrlKey, metaKey, shiftKey, altKey } = event
      if (key.toLowerCase() !== 'n' || !(ctrlKey || metaKey) || shiftKey || altKey) return
      // Otherwise the browser below opens a window of its own.
      event.preventDefault()
      // What is open behind a dialog stays.
      if (!isBehindDialog()) chat.newConversation()
    }
    window.addEventListener('keydown', press)
    return () => window.removeEventListener('keydown', press)
  }, [chat])
}
