/*
 * Offers agents and apps of the partner as starting points while no conversation has begun. Both
 * come from page stores and are turned into the same kind of item, with its prompt already built.
 * A section shows the first few, and a dialog shows the list behind them; a choice in either place
 * ends in the same function, which sends the prompt.
 */
import { Bot } from 'lucide-react'
import { useState } from 'react'
import type { WorkspaceContextApp } from '../../../common/partners/profile'
import { AppGlyph } from '../../shell/app-glyph'
import { isRenderableAppIcon } from '../../shell/picture-address'
import { usePageState } from '../../shell/stores/page-store'
import { Avatar, Button } from '../../ui'
import { buildWelcomeAgentPrompt, buildWelcomeAppPrompt } from './model/agent-prompts'
import type { PartnerChat } from './state/partner-chat'
import type { WelcomeItem, WelcomeListType } from './welcome-button'
import { WelcomeButton } from './welcome-button'
import { WelcomeCapabilityDialog } from './welcome-capability-dialog'

/**
 * A section with more items than this gets the button that opens the dialog.
 */
const SHOWN = 3
/**
 * The cut is made before the items are shared out, so it holds for the section and the dialog
 * alike: of 14 apps, three stand in the row and ten in the dialog. Agents are not cut.
 */
const MAX_APPS = 10
const NO_APPS: WorkspaceContextApp[] = []

/** Stands in the place of a conversation that has not begun. */
export function WelcomeView({ chat }: { chat: PartnerChat }) {
  const agents = usePageState(chat.agents, state => state.agents)
  // Without a context, or with one that has no apps, the list is empty and its section disappears.
  const apps = usePageState(chat.partner, state => state.context?.apps) ?? NO_APPS
  // Says both whether the dialog is open and what it lists; undefined means closed.
  const [listType, setListType] = useState<WelcomeListType>()
  // The sending is not awaited, so the click handler returns at once.
  const start = ({ prompt }: WelcomeItem) => void chat.sending.sendPrompt(prompt)

  // Keyed by the list type, so that a section and the dialog pick their items by the same word.
  const lists = {
    agents: agents.map(
      (agent): WelcomeItem => ({
        key: agent.slug,
        picture: <Bot />,
        name: agent.manifest.name,
        text: agent.manifest.description || '点击后在当前对话中运行',
        prompt: buildWelcomeAgentPrompt(agent),
      }),
    ),
    apps: apps.slice(0, MAX_APPS).map(
      (app): WelcomeItem => ({
        key: app.appCode,
        picture: <AppPicture app={app} />,
        name: app.appName,
        text: '引用应用并开始处理任务',
        prompt: buildWelcomeAppPrompt(app),
      }),
    ),
  }
  const section = (type: WelcomeListType, title: string) => (
    <Shortcuts title={title} items={lists[type]} onMore={() => setListType(type)} onStart={start} />
  )

  return (
    <div className="fade-in-0 mx-auto flex w-full max-w-202 animate-in flex-col gap-7 px-6 pt-6 duration-200">
      <h2 className="text-balance text-center font-semibold text-2xl">Hola，有什么可以帮助您的吗?</h2>
      {section('agents', '点击使用智能体立即开始')}
      {section('apps', '点击使用应用立即开始处理')}
      <WelcomeCapabilityDialog
        type={listType}
        items={listType ? lists[listType] : []}
        onClose={() => setListType(undefined)}
        onSelect={start}
      />
    </div>
  )
}

/**
 * An icon that cannot be drawn as a picture, or a missing one, gives way to the general glyph.
 */
const AppPicture = ({ app }: { app: WorkspaceContextApp }) =>
  isRenderableAppIcon(app.appIcon) ? <Avatar name={app.appName} src={app.appIcon} size={32} /> : <AppGlyph size={16} />

interface ShortcutsProps {
  title: string
  items: readonly WelcomeItem[]
  onMore: () => void
  onStart: (item: WelcomeItem) => void
}

function Shortcuts({ title, items, onMore, onStart }: ShortcutsProps) {
  // Without items the title goes too, so no heading stands over an empty grid.
  if (items.length === 0) return null
  return (
    <section aria-label={title}>
      <header className="mb-2 flex h-6 items-center justify-between px-1 text-muted-foreground">
        <h3>{title}</h3>
        {items.length > SHOWN && (
          <Button variant="link" onClick={onMore}>
            更多
          </Button>
        )}
      </header>
      {/* Three in a row, or as many as can be read. */}
      <div className="grid grid-cols-[repeat(auto-fill,minmax(max(30%,8.5rem),1fr))] gap-3">
        {items.slice(0, SHOWN).map(item => (
          <WelcomeButton key={item.key} item={item} onClick={() => onStart(item)} />
        ))}
      </div>
    </section>
  )
}
