/*
 * Puts together the settings page for the chosen partner. The page picks the partner, and `Cards`
 * owns the store for it, starts it and waits for its first settings. After that the cards that
 * edit something share this store and the same settings: a change goes to the store, and the new
 * state comes back down through the props.
 */
import { useEffect, useState } from 'react'
import { usePageState } from '../../shell/stores/page-store'
import { SettingsSection } from '../controls'
import { NotLoaded, Panel } from '../panel'
import { NoPartner, type PartnerChoice, PartnerSelect } from '../partner-choice'
import { useTranslation } from '../services/translator'
import { AdvancedCard } from './advanced-card'
import { AuditCard } from './audit-card'
import { FileAccessCard } from './file-access-card'
import { InfoCard } from './info-card'
import { LocalMcpCard } from './local-mcp-card'
import { RulesCard } from './rules-card'
import { RuntimeCard } from './runtime-card'
import { SourcesCard } from './sources-card'
import { TrustedDirectoriesCard } from './trusted-directories-card'
import { WorkspaceSettingsStore } from './workspace-settings'

/** Every change is saved at once. */
export function WorkspaceSettingsPage({ choice }: { choice: PartnerChoice }) {
  const { t } = useTranslation()
  // Undefined until a partner is chosen; the page then shows `NoPartner` and creates no store.
  const wkpCode = choice.chosen?.wkpCode
  return (
    <Panel title={t('settings.workspace.workspaceSettings')} actions={<PartnerSelect choice={choice} />}>
      {/* Each partner gets a new store, so no late answer of one reaches another. */}
      {wkpCode ? <Cards key={wkpCode} wkpCode={wkpCode} /> : <NoPartner />}
    </Panel>
  )
}

function Cards({ wkpCode }: { wkpCode: string }) {
  const { t } = useTranslation()
  // The initializer runs once per mount, so later renders keep the store with its queue of
  // changes. It does not follow a changed `wkpCode`; the key set by the page does that by mounting
  // anew.
  const [store] = useState(() => new WorkspaceSettingsStore(wkpCode))
  // `start` returns the function that ends it, which React calls on unmount; a load that is still
  // running is then dropped.
  useEffect(() => store.start(), [store])
  const { settings, workspaceId, loadError } = usePageState(store)
  // Covers both the wait and the failure, told apart by `loadError`. Once settings have loaded, a
  // later load that fails leaves them in place, so the cards stay.
  if (!settings) return <NotLoaded error={loadError} onRetry={() => store.load()} />
  const card = { store, settings }
  return (
    <>
      <SettingsSection title={t('settings.workspace.workspaceInfo')}>
        <InfoCard workspaceId={workspaceId} name={settings.name} />
      </SettingsSection>
      <SettingsSection title={t('settings.workspace.permissionsSection')}>
        <FileAccessCard {...card} />
        <RuntimeCard settings={settings} />
        <RulesCard {...card} />
        <AuditCard />
      </SettingsSection>
      <SettingsSection
        title={t('settings.workspace.defaultSources')}
        description={t('settings.workspace.defaultSourcesDesc')}
      >
        <SourcesCard {...card} />
      </SettingsSection>
      <SettingsSection title={t('settings.workspace.advanced')}>
        <AdvancedCard {...card} />
        <LocalMcpCard {...card} />
        <TrustedDirectoriesCard {...card} />
      </SettingsSection>
    </>
  )
}
