import { isPictureAddress } from '../../shell/picture-address'
import type { WorkspaceItem } from '../../shell/stores/workspace-store'
import { Avatar, type SelectOption } from '../../ui'

const MAX_SIGN_LENGTH = 3

/** A partner as a select offers it: picture, name and what it is for. */
export const partnerOption = ({ wkpCode, wkpName, wkpIcon, remark }: WorkspaceItem): SelectOption => ({
  value: wkpCode,
  label: wkpName,
  icon: <OptionAvatar name={wkpName} icon={wkpIcon?.trim() ?? ''} />,
  description: <span className="line-clamp-1">{remark.trim() || '暂无描述'}</span>,
})

/** An icon may also be a sign or a short word. */
function OptionAvatar({ name, icon }: { name: string; icon: string }) {
  if (!icon || [...icon].length > MAX_SIGN_LENGTH)
    return <Avatar name={name} src={isPictureAddress(icon) ? icon : undefined} size={22} />
  return (
    <span
      aria-hidden
      className="flex h-5.5 min-w-5.5 shrink-0 items-center justify-center rounded-sm bg-foreground-5 text-xs"
    >
      {icon}
    </span>
  )
}
