/*
 * Lays out the navigator beside the page of the chosen section. Sections without a page of their
 * own get the stub, fed with their label and description.
 */
import { useState } from 'react'
import { AppSettingsPage } from './application/application-page'
import { SettingsNavigator } from './navigator'
import { usePartnerChoice } from './partner-choice'
import { PermissionsSettingsPage } from './permissions/permissions-page'
import { NAV_ITEMS, type Section } from './sections'
import { StubSettingsPage } from './stub-page'
import { WorkspaceSettingsPage } from './workspace/workspace-page'

/** What a partner's agent may read, write and start. Each section is built anew when it is chosen. */
export function AiSettingsPage() {
  const [section, setSection] = useState<Section>(NAV_ITEMS[0])
  // Held above the pages, which unmount when the section changes, so a partner chosen on the
  // workspace page is still chosen on the permissions page.
  const choice = usePartnerChoice()
  return (
    <div className="flex h-full">
      <SettingsNavigator current={section} onSelect={setSection} />
      {section.id === 'app' ? (
        <AppSettingsPage />
      ) : section.id === 'workspace' ? (
        <WorkspaceSettingsPage choice={choice} />
      ) : section.id === 'permissions' ? (
        <PermissionsSettingsPage choice={choice} />
      ) : (
        <StubSettingsPage title={section.label} description={section.description} />
      )}
    </div>
  )
}
