/*
 * Lists the apps bound to a partner and lets the user add, run, authorize or remove them. The
 * bound list comes from the partner's context, while candidates and the progress of each action
 * come from the `apps` store. Components here keep no state of their own: a click calls a method
 * of that store, and the change comes back through `usePageState`.
 */
import { Play, RefreshCw, Trash2 } from 'lucide-react'
import { AppGlyph } from '../../shell/app-glyph'
import { isPictureAddress } from '../../shell/picture-address'
import { usePageState } from '../../shell/stores/page-store'
import { Avatar, IconButton } from '../../ui'
import type { PartnerChat } from '../page/state/partner-chat'
import type { AppItem } from './app-run'
import { AppStatusDot } from './app-status-dot'
import { CapabilityAddPopover } from './capability-add-popover'
import { CapabilityRow, CapabilitySection } from './capability-section'

type PicturedApp = AppItem & { appIcon?: string | null }

/**
 * An icon that is no picture address is dropped, which leaves the avatar with only the app's name
 * to draw from.
 */
const AppPicture = ({ app: { appName, appIcon } }: { app: PicturedApp }) => (
  <Avatar name={appName} src={isPictureAddress(appIcon) ? appIcon : undefined} size={24} />
)

export function AppSection({ chat, index }: { chat: PartnerChat; index: number }) {
  // Until the context is there the list counts as empty, so the section shows its empty text. The
  // summary falls back to the common `AppGlyph` for an app without a picture, whereas its row
  // below uses the avatar with the name.
  const bound = usePageState(chat.partner, state => state.context?.apps) ?? []
  return (
    <CapabilitySection
      label="应用"
      index={index}
      items={bound.map(app => ({
        key: app.appCode,
        title: app.appName,
        glyph: isPictureAddress(app.appIcon) ? <AppPicture app={app} /> : <AppGlyph />,
      }))}
      empty="把已有应用交给数字伙伴调用"
      add={<AddApp chat={chat} bound={bound} />}
    >
      {bound.map(app => (
        <AppRow key={app.appCode} chat={chat} app={app} />
      ))}
    </CapabilitySection>
  )
}

function AddApp({ chat: { apps }, bound }: { chat: PartnerChat; bound: readonly AppItem[] }) {
  const candidates = usePageState(apps, state => state.appCandidates)
  const loading = usePageState(apps, state => state.candidatesLoading)
  const error = usePageState(apps, state => state.candidatesError)
  // Bound apps are taken out before the popover sees the entries. With candidates A, B and C and B
  // bound, it offers A and C; with all three bound it gets no entries and shows `emptyText`, not
  // the message for a search without a match.
  const boundCodes = new Set(bound.map(({ appCode }) => appCode))
  return (
    <CapabilityAddPopover
      addLabel="添加应用"
      title="搜索应用"
      source={{ load: () => void apps.loadCandidates(), loading, error, emptyText: '没有可添加的应用' }}
      entries={candidates
        .filter(({ appCode }) => !boundCodes.has(appCode))
        .map(app => ({
          key: app.appCode,
          label: app.appName,
          icon: <AppPicture app={app} />,
          // Passes on the whole candidate, not just its code.
          onPick: () => apps.add(app),
        }))}
    />
  )
}

function AppRow({ chat: { apps, wkpCode }, app }: { chat: PartnerChat; app: PicturedApp }) {
  const { appCode, appName } = app
  // Looks up this app's code alone, so several apps can be busy at once and each row shows a
  // spinner only on its own buttons. Authorizing and removing are tracked apart for the same
  // reason.
  const isAuthorizing = usePageState(apps, state => state.authorizingAppCodes.has(appCode))
  const isDeleting = usePageState(apps, state => state.deletingAppCodes.has(appCode))
  return (
    <CapabilityRow glyph={<AppPicture app={app} />} name={appName}>
      <AppStatusDot appCode={appCode} wkpCode={wkpCode} />
      <IconButton size="xs" label={`运行${appName}`} tooltip="运行" icon={<Play />} onClick={() => apps.openRun(app)} />
      <IconButton
        size="xs"
        label={`打开${appName}授权`}
        tooltip="打开授权"
        icon={<RefreshCw />}
        loading={isAuthorizing}
        onClick={() => apps.openAuthorization(app)}
      />
      <IconButton
        size="xs"
        label={`移除${appName}`}
        tooltip="移除"
        icon={<Trash2 />}
        loading={isDeleting}
        onClick={() => apps.remove(app)}
      />
    </CapabilityRow>
  )
}
