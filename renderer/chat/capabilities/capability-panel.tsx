import { memo } from 'react'
import type { PartnerChat } from '../page/state/partner-chat'
import { AppSection } from './app-section'
import { ConnectorSection } from './connector-section'
import { ScheduleSection } from './schedule-section'
import { SkillSection } from './skill-section'

/** What the partner can use. Its dialogs lie over the page, since a delivery may take the panel away at any moment. */
export const CapabilityPanel = memo(({ chat }: { chat: PartnerChat }) => (
  <div className="flex min-h-0 flex-1 flex-col gap-2 overflow-y-auto px-3 pt-1 pb-[calc(var(--running-bar-height,0px)+20px)]">
    <AppSection chat={chat} index={0} />
    <SkillSection chat={chat} index={1} />
    <ConnectorSection chat={chat} index={2} />
    <ScheduleSection chat={chat} index={3} />
  </div>
))
