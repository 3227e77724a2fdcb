import { GitBranch } from 'lucide-react'
import { t } from '../../shell/i18n'
import { IconButton, Menu } from '../../ui'

export interface BranchOptions {
  /** The new conversation opens beside this one. */
  newPanel: boolean
}

/** Starts a new conversation from one answer. */
export const BranchDropdown = ({ onBranch }: { onBranch: (options: BranchOptions) => void }) => (
  <Menu
    align="end"
    width={256}
    trigger={<IconButton size="xs" label={t('chat.branchOptions')} tooltip={t('chat.branch')} icon={<GitBranch />} />}
    entries={[
      {
        label: t('chat.branchFromThisMessage'),
        description: t('chat.branchFromThisMessageDescription'),
        onSelect: () => onBranch({ newPanel: true }),
      },
    ]}
  />
)
