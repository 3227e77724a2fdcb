/*
 * Shows the account with a button to sign out, and a list of facts below it. Each value is picked
 * from its store by a selector, and the same profile feeds both parts, though with different
 * placeholder texts.
 */
import { LogOut } from 'lucide-react'
import { authStore } from '../../shell/account/auth-store'
import { usePageState } from '../../shell/stores/page-store'
import { settingsStore } from '../../shell/stores/settings-store'
import { updateStore } from '../../shell/stores/update-store'
import { Avatar, Button, EllipsisText } from '../../ui'
import userPicture from '../pictures/user.svg'
import { askToSignOut } from '../sign-out'

export function ProfileSection() {
  // May be empty, hence the `?.` below; the section then draws with its placeholders.
  const profile = usePageState(authStore, ({ currentUserInfo }) => currentUserInfo)
  const version = usePageState(updateStore, ({ currentVersion }) => currentVersion)
  const rootPath = usePageState(settingsStore, ({ settingData }) => settingData.workspace_root_path)
  // Pairs of term and value, drawn in this order. The term is also the React key, so no two may be
  // equal. `||` rather than `??` lets an empty string fall back too: an empty version shows as
  // '-'.
  const facts = [
    ['名称', profile?.nickname || '未设置'],
    ['账号', profile?.email || '未绑定'],
    ['当前版本', version || '-'],
    ['数字伙伴工作根目录', rootPath || '未设置'],
  ]
  return (
    <>
      <div className="flex items-center gap-3.5 p-4">
        <Avatar name="" src={userPicture} size={48} shape="round" />
        <div className="min-w-0 flex-1">
          <EllipsisText className="font-medium text-base">{profile?.nickname || '用户'}</EllipsisText>
          <EllipsisText className="text-muted-foreground">
            {profile?.email || '当前账号尚未绑定邮箱或手机号'}
          </EllipsisText>
        </div>
        <Button icon={<LogOut />} className="text-destructive-text" onClick={askToSignOut}>
          退出登录
        </Button>
      </div>
      <dl className="divide-y border-t px-4">
        {facts.map(([term, value]) => (
          <div key={term} className="flex items-baseline justify-between gap-8 py-3">
            <dt className="shrink-0 text-muted-foreground">{term}</dt>
            <dd className="min-w-0">
              <EllipsisText>{value}</EllipsisText>
            </dd>
          </div>
        ))}
      </dl>
    </>
  )
}
