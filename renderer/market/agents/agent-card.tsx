/*
 * Shows one agent of the library as a card, with a run button, a menu of further actions and a row
 * of chips for its related apps. The card keeps no state: its actions are callbacks, and the
 * parent decides which dialog or page follows. An agent without related apps gets no footer.
 */
import { Ellipsis, LayoutGrid, MessageSquare, Play, Plus, Trash2 } from 'lucide-react'
import { AgentAvatar } from '../../conversation/cards/agent-avatar'
import { isPictureAddress } from '../../shell/picture-address'
import { Avatar, Card, IconButton, Menu } from '../../ui'
import type { RunnableAgentLibraryItem } from './agent-library'

const SHOWN_APPS = 4

interface RunnableAgentCardProps {
  agent: RunnableAgentLibraryItem
  onRun: () => void
  onEdit: () => void
  onAddToWorkspace: () => void
  onDelete: () => void
}

export function RunnableAgentCard({ agent, onRun, onEdit, onAddToWorkspace, onDelete }: RunnableAgentCardProps) {
  const { name, description } = agent.manifest
  return (
    <Card
      aria-label={name}
      picture={<AgentAvatar name={name} slug={agent.slug} size={40} />}
      title={name}
      description={description || '暂无描述'}
      actions={
        <>
          <IconButton label={`运行 ${name}`} tooltip="运行" icon={<Play />} onClick={onRun} />
          <Menu
            align="end"
            trigger={<IconButton label={`${name} 更多操作`} tooltip="更多操作" icon={<Ellipsis />} />}
            entries={[
              { label: '在聊天中编辑', icon: <MessageSquare />, onSelect: onEdit },
              { label: '赋能', icon: <Plus />, onSelect: onAddToWorkspace },
              { label: '删除智能体', icon: <Trash2 />, danger: true, onSelect: onDelete },
            ]}
          />
        </>
      }
      footer={agent.relatedApps.length > 0 && <RelatedApps agent={agent} />}
    />
  )
}

/**
 * Shared by the app chips and the count at the end, so that they line up; the ring in the
 * background colour separates chips that overlap.
 */
const chipLook =
  'relative flex size-6 items-center justify-center rounded-full bg-foreground-5 text-muted-foreground text-xs ring-2 ring-background'

/**
 * The chips overlap, and a falling z-index of 4, 3, 2, 1 lays each app over the one after it.
 * `isolate` keeps these values from competing with anything outside the list.
 */
function RelatedApps({ agent: { manifest, relatedApps } }: { agent: RunnableAgentLibraryItem }) {
  // Zero or negative when all apps fit: 6 apps give four chips and "+2", while 3 apps give -1 and
  // no count.
  const hidden = relatedApps.length - SHOWN_APPS
  return (
    <ul aria-label={`${manifest.name} 关联 APP`} className="isolate flex -space-x-1">
      {relatedApps.slice(0, SHOWN_APPS).map(({ appCode, name, icon }, place) => (
        <li key={appCode} title={name} style={{ zIndex: SHOWN_APPS - place }} className={chipLook}>
          {isPictureAddress(icon) ? (
            <Avatar name={name} src={icon} size={24} shape="round" />
          ) : (
            <LayoutGrid className="size-3.5" />
          )}
        </li>
      ))}
      {hidden > 0 && (
        <li title={`还有 ${hidden} 个关联 APP`} className={chipLook}>
          +{hidden}
        </li>
      )}
    </ul>
  )
}
