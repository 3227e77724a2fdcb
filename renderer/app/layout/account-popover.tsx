import { ArrowDownToLine, Info, LogOut, RefreshCw, Settings, UserRound } from 'lucide-react'
import { useCallback } from 'react'
import { useNavigate } from 'react-router'
import { authStore } from '../../shell/account/auth-store'
import { appToast } from '../../shell/feedback/toast'
import { usePageState } from '../../shell/stores/page-store'
import { updateStore } from '../../shell/stores/update-store'
import { Avatar, EllipsisText, IconButton, Menu } from '../../ui'
import userPicture from '../pictures/user.svg'
import { askToSignOut } from '../sign-out'
import { useUpdateCheck } from '../window/use-update-check'
import { CircularProgress } from './circular-progress'

/** The signed-in user at the foot of the menu, with what belongs to the account and the program. */
export function AccountPopover() {
  const navigate = useNavigate()
  const profile = usePageState(authStore, ({ currentUserInfo }) => currentUserInfo)
  // An empty nickname falls back as well, which `??` would let through; the picture and the email
  // line work the same way.
  const name = profile?.nickname || '用户'
  const avatar = profile?.avatar || userPicture
  const checkForUpdates = useUpdateRequest()
  // Returns a handler instead of navigating at once, so each entry can be given its own section
  // while the menu is drawn.
  const openSettings = (section: string) => () => void navigate(`/person?active=${section}`)
  return (
    <div className="flex items-center gap-1">
      <Menu
        side="top"
        width={240}
        trigger={
          <button
            type="button"
            className="relative flex h-10 min-w-0 flex-1 select-none items-center gap-2 rounded-md px-1.5 text-left transition-colors hover:bg-hover active:bg-pressed aria-expanded:bg-hover"
          >
            <Avatar name={name} src={avatar} size={28} shape="round" />
            <span className="truncate">{name}</span>
            <span className="sr-only">账号与设置</span>
          </button>
        }
        entries={[
          {
            heading: (
              <span className="flex items-center gap-2.5 py-0.5">
                <Avatar name={name} src={avatar} size={40} shape="round" />
                <span className="min-w-0 flex-1">
                  <EllipsisText className="font-medium text-foreground text-sm">{name}</EllipsisText>
                  <EllipsisText>{profile?.email || '未绑定手机或邮箱'}</EllipsisText>
                </span>
              </span>
            ),
          },
          'separator',
          { label: '个人信息', icon: <UserRound />, onSelect: openSettings('profile') },
          { label: '系统设置', icon: <Settings />, onSelect: openSettings('settings') },
          { label: '检查更新', icon: <RefreshCw />, onSelect: checkForUpdates },
          { label: '关于我们', icon: <Info />, onSelect: openSettings('about') },
          'separator',
          { label: '退出登录', icon: <LogOut />, danger: true, onSelect: askToSignOut },
        ]}
      />
      <UpdateIndicator />
    </div>
  )
}

/**
 * Shows the ring during a download and the install button after it. In any other state, a failed
 * check included, nothing is drawn here; the toasts tell of those outcomes.
 */
function UpdateIndicator() {
  const status = usePageState(updateStore, state => state.status)
  const percent = usePageState(updateStore, ({ downloadProgress }) => downloadProgress.percent)
  // The number can go in as it is, since the ring limits it to 0 to 100 itself.
  if (status === 'downloading') return <CircularProgress percent={percent} />
  if (status !== 'downloaded') return null
  return (
    <IconButton
      label="新版本已下载完成，点击立即安装"
      icon={<ArrowDownToLine />}
      size="xs"
      className="rounded-full bg-brand/9 text-brand-text enabled:hover:bg-brand/16 enabled:hover:text-brand-text"
      onClick={() => updateStore.installUpdate()}
    />
  )
}

/** An update is looked for only when none is on its way already. */
function useUpdateRequest() {
  // The callback keeps its identity between renders. It needs no dependencies because it reads
  // version and error message from the store itself when the outcome arrives, not from values of
  // an earlier render.
  const check = useUpdateCheck(
    useCallback(outcome => {
      // Whatever is neither of the two named outcomes counts as a failure, with a general text
      // when the store holds no message.
      if (outcome === 'not-available') appToast.success('当前已是最新版本')
      else if (outcome === 'available') appToast.success(`发现新版本 ${updateStore.latestVersion}，正在下载…`)
      else appToast.error(updateStore.state.errorMessage || '检查更新失败')
    }, []),
  )
  return () => {
    // Read on the click rather than at render, so a check or download begun since then is noticed
    // and no second one starts.
    const { status } = updateStore.state
    if (status === 'downloading') appToast.info('新版本正在下载中')
    else if (status === 'checking') appToast.info('正在检查更新…')
    else if (status === 'downloaded') appToast.info('新版本已下载完成')
    else check()
  }
}
