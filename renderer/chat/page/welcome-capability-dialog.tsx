/*
 * Lists welcome items in a dialog and turns a click on one into closing and selecting. It keeps no
 * state: the owner opens it by giving a type and has to clear that type in onClose.
 */
import { Dialog } from '../../ui'
import type { WelcomeItem, WelcomeListType } from './welcome-button'
import { WelcomeButton } from './welcome-button'

export interface WelcomeCapabilityDialogProps {
  /** What it lists; closed without one. */
  type: WelcomeListType | undefined
  items: readonly WelcomeItem[]
  onClose: () => void
  onSelect: (item: WelcomeItem) => void
}

/** All agents or apps that a conversation can begin with. */
export const WelcomeCapabilityDialog = ({ type, items, onClose, onSelect }: WelcomeCapabilityDialogProps) => (
  <Dialog
    open={type !== undefined}
    onOpenChange={open => !open && onClose()}
    title={type === 'agents' ? '选择智能体' : '选择应用'}
    description="选择后立即在当前对话中开始处理。"
  >
    <div className="flex flex-col gap-2">
      {items.map(item => (
        <WelcomeButton
          key={item.key}
          item={item}
          onClick={() => {
            // A click on an item does not pass through onOpenChange, so closing is asked for here.
            onClose()
            onSelect(item)
          }}
        />
      ))}
    </div>
  </Dialog>
)
