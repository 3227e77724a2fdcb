/*
 * Lists the apps of the role, each with a switch for whether the partner may call it. A click goes
 * to the role store, and the switch moves when the store's snapshot does.
 */
import { usePageState } from '../../shell/stores/page-store'
import { EllipsisText, Switch } from '../../ui'
import { EmptyNote, RoleSection } from './role-section'
import type { RoleStore } from './role-store'

/** The switches show what is stored, not what was clicked. */
export function AppScopeList({ store, canSwitch }: { store: RoleStore; canSwitch: boolean }) {
  // All switches look up the same key, `app-scope`, so while one change runs they all show as
  // loading.
  const { snapshot, running } = usePageState(store)
  // A missing snapshot counts as no apps and shows the empty note.
  const apps = snapshot?.assets.appScopes ?? []
  return (
    <RoleSection title="可调用应用" description="选择数字人执行任务时可以使用的应用。">
      {apps.length === 0 ? (
        <EmptyNote>还没有可配置的应用</EmptyNote>
      ) : (
        <ul className="divide-y rounded-lg border">
          {apps.map(({ appCode, appName, callable }) => (
            <li key={appCode} className="flex h-11 items-center gap-3 px-3.5">
              <EllipsisText className="min-w-0 flex-1 font-medium">{appName || '未命名应用'}</EllipsisText>
              <Switch
                aria-label={appName || '未命名应用'}
                checked={callable}
                disabled={!canSwitch}
                loading={running.has('app-scope')}
                onCheckedChange={next => store.toggleAppScope(appCode, next)}
              />
            </li>
          ))}
        </ul>
      )}
    </RoleSection>
  )
}
