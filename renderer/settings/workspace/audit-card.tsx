/*
 * Lists the latest security audit events of the conversation store, newest at the top. The card
 * picks and orders the events, and each line takes its wording and colour from the label helpers.
 */
import type { SecurityAuditEvent } from '../../../common/config/permissions'
import { useAITaskStore } from '../../conversation/store/task-store'
import { showTime } from '../../shell/show-time'
import { Badge, cn, EllipsisText } from '../../ui'
import { dividedLook, EmptyLine, settingsUI, TitledCard } from '../controls'
import { getAuditActionLabel, getAuditMode, getAuditSubject, getAuditTone } from './audit-labels'

/**
 * Caps what is drawn, not what the store holds.
 */
const MOST_EVENTS = 30

/** Follows the conversation that was last open on the chat page, whichever partner is chosen here. */
export function AuditCard() {
  // `slice` makes a copy, without which `reverse` would turn the store's own array around. Of 45
  // events, those at indexes 15 to 44 remain, and 44 comes first.
  const recent = useAITaskStore(state => state.securityAuditEvents)
    .slice(-MOST_EVENTS)
    .reverse()
  return (
    <TitledCard title="安全审计" note="当前会话收到的工具可见性、审批和沙盒决策。">
      {recent.length === 0 ? (
        <EmptyLine>暂无安全审计事件</EmptyLine>
      ) : (
        <div>
          <ul className={cn('max-h-80 overflow-y-auto', dividedLook)}>
            {recent.map(event => (
              <AuditLine key={event.id} event={event} />
            ))}
          </ul>
        </div>
      )}
    </TitledCard>
  )
}

function AuditLine({ event }: { event: SecurityAuditEvent }) {
  // An empty reason gives way to the detail; with neither, the second line is left out.
  const note = event.reason || event.detail
  const mode = getAuditMode(event)
  return (
    <li className="px-4 py-2.5">
      <div className="flex items-center gap-2 text-sm">
        <Badge tone={getAuditTone(event)}>{getAuditActionLabel(event)}</Badge>
        <EllipsisText>{getAuditSubject(event)}</EllipsisText>
        {mode && <span className={cn(settingsUI.description, 'shrink-0')}>{mode}</span>}
        <span className={cn(settingsUI.description, 'ml-auto shrink-0 tabular-nums')}>
          {showTime(event.timestamp, 'HH:mm:ss')}
        </span>
      </div>
      {note && <EllipsisText className={cn(settingsUI.description, 'mt-1')}>{note}</EllipsisText>}
    </li>
  )
}
