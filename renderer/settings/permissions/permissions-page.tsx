/*
 * Shows the default rules and, below them, the rules of the chosen partner's workspace, both
 * read-only. Each list loads its own config through `useLoaded`, turns it into rows and draws a
 * table, an empty line or the loading state. They load separately, so a failure in one leaves the
 * other usable. The default list also reloads when the desktop side reports a change.
 */
import { useCallback, useEffect } from 'react'
import type { PermissionsConfig } from '../../../common/config/permissions'
import { getDesktopSettingsApi, getWorkspaceSessionApi, pageGlobals } from '../../shell/bridge/bridge'
import { EmptyLine, SettingsCard, SettingsSection } from '../controls'
import { NotLoaded, Panel } from '../panel'
import { NoPartner, type PartnerChoice, PartnerSelect } from '../partner-choice'
import { useTranslation } from '../services/translator'
import { useLoaded } from '../use-loaded'
import { buildCustomPermissionsData, buildDefaultPermissionsData } from './permission-rows'
import { PermissionsDataTable } from './permissions-table'

/** Only shows the rules. A partner's own are removed on the workspace page. */
export function PermissionsSettingsPage({ choice }: { choice: PartnerChoice }) {
  const { t } = useTranslation()
  const wkpCode = choice.chosen?.wkpCode
  // The `key` remounts the partner's rules when another partner is chosen. `useLoaded` keeps its
  // last value while a new load runs, so without the key the previous partner's rules would stay
  // on view under the new name.
  return (
    <Panel title={t('settings.permissions.title')} actions={<PartnerSelect choice={choice} />}>
      <SettingsSection title={t('settings.permissions.aboutPermissions')}>
        <SettingsCard divided={false} className="flex flex-col gap-2 p-4 text-muted-foreground text-sm">
          <p>{t('settings.permissions.aboutText1')}</p>
          <p>{t('settings.permissions.aboutText2')}</p>
        </SettingsCard>
      </SettingsSection>
      <SettingsSection
        title={t('settings.permissions.defaultPermissions')}
        description={t('settings.permissions.defaultPermissionsDesc')}
      >
        <DefaultRules />
      </SettingsSection>
      <SettingsSection
        title={t('settings.permissions.workspaceCustomizations')}
        description={t('settings.permissions.workspaceCustomizationsDesc')}
      >
        {wkpCode ? <OwnRules key={wkpCode} wkpCode={wkpCode} /> : <NoPartner />}
      </SettingsSection>
    </Panel>
  )
}

/**
 * Defined outside the component to keep one identity, since `useLoaded` loads again whenever the
 * function changes.
 */
const loadDefaultRules = async () =>
  buildDefaultPermissionsData((await getDesktopSettingsApi().getDefaultPermissionsConfig()).config)

function DefaultRules() {
  const { t } = useTranslation()
  const { value: rows, error, reload } = useLoaded(loadDefaultRules)
  // `reload` is stable, so the subscription is made once per mount. What the subscribing call
  // returns serves as the effect's cleanup; without the bridge there is neither.
  useEffect(() => pageGlobals().desktopSettingsApi?.onDefaultPermissionsChanged(reload), [reload])
  // An empty array is truthy, so this catches only rows that never loaded. After a failed reload
  // the earlier rows stay on view.
  if (!rows) return <NotLoaded error={error} onRetry={reload} />
  if (rows.length > 0) return <PermissionsDataTable label={t('settings.permissions.defaultPermissions')} rows={rows} />
  return (
    <SettingsCard>
      <EmptyLine>
        {t('settings.permissions.noDefaultPermissions')}
        <span className="block text-xs">{t('settings.permissions.noDefaultPermissionsDesc')}</span>
      </EmptyLine>
    </SettingsCard>
  )
}

/**
 * The partner's code must first be resolved to a workspace, whose id the config is stored under. A
 * missing workspace or config gives `{}`, which counts as loaded and shows the empty line rather
 * than an endless spinner.
 */
async function loadOwnRules(wkpCode: string): Promise<PermissionsConfig> {
  const workspace = await getWorkspaceSessionApi().findSessionWorkspace(wkpCode)
  return (workspace && (await getDesktopSettingsApi().getWorkspacePermissionsConfig(workspace.id))) ?? {}
}

function OwnRules({ wkpCode }: { wkpCode: string }) {
  const { t } = useTranslation()
  // `useCallback` holds the loader steady between renders; a fresh arrow function each time would
  // start a load after every render.
  const { value: config, error, reload } = useLoaded(useCallback(() => loadOwnRules(wkpCode), [wkpCode]))
  if (!config) return <NotLoaded error={error} onRetry={reload} />
  const rows = buildCustomPermissionsData(config, {
    blockedTool: t('settings.permissions.customBlockedTool'),
    bashPattern: t('settings.permissions.customBashPattern'),
    mcpPattern: t('settings.permissions.customMcpPattern'),
    apiEndpoint: t('settings.permissions.customApiEndpoint'),
    writePath: t('settings.permissions.allowedWritePath'),
  })
  if (rows.length > 0)
    return <PermissionsDataTable label={t('settings.permissions.workspaceCustomizations')} rows={rows} />
  return (
    <SettingsCard>
      <EmptyLine>{t('settings.permissions.noCustomPermissions')}</EmptyLine>
    </SettingsCard>
  )
}
