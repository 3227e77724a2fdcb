/*
 * Draws a button that serves as the trigger of a menu with two entries, each tied to its own
 * callback from the props. The button has no click handler of its own, so the choice of an entry
 * is what accepts.
 */
import { ChevronDown, Send } from 'lucide-react'
import { t } from '../../shell/i18n'
import { Button, Menu } from '../../ui'

export interface AcceptPlanDropdownProps {
  onAccept: () => void
  /** Shortens the conversation first. */
  onAcceptWithCompact: () => void
  /**
   * Names the button, while acceptOptionLabel names the first entry. Omitted labels are translated
   * at each render.
   */
  acceptLabel?: string
  acceptOptionLabel?: string
}

/** Accepts the plan that an agent has proposed, in one of two ways. */
export const AcceptPlanDropdown = ({
  onAccept,
  onAcceptWithCompact,
  acceptLabel = t('plan.acceptPlan'),
  acceptOptionLabel = t('plan.accept'),
}: AcceptPlanDropdownProps) => (
  <Menu
    align="end"
    width={280}
    trigger={
      <Button size="sm" className="group/plan text-success-text">
        <Send />
        {acceptLabel}
        <ChevronDown className="transition-transform group-data-[state=open]/plan:rotate-180" />
      </Button>
    }
    entries={[
      { label: acceptOptionLabel, description: t('plan.executeImmediately'), onSelect: onAccept },
      { label: t('plan.acceptAndCompact'), description: t('plan.worksForComplex'), onSelect: onAcceptWithCompact },
    ]}
  />
)
