/*
 * Keeps track of which partner the settings pages act on and offers the menu to switch it. The
 * hook joins the store's partner list with a locally held code, and its result is handed down to
 * the pages and to the menu. When no partner can be chosen, the last component tells a list still
 * loading or failed from one that is empty.
 */
import { useState } from 'react'
import { usePageState } from '../shell/stores/page-store'
import { type WorkspaceItem, workSpaceStore } from '../shell/stores/workspace-store'
import { EmptyState } from '../ui'
import { SettingsMenuSelect } from './controls'
import { NotLoaded } from './panel'
import { useTranslation } from './services/translator'

/** The partner whose workspace the pages show. */
export interface PartnerChoice {
  partners: readonly WorkspaceItem[]
  chosen?: WorkspaceItem
  choose: (wkpCode: string) => void
}

/**
 * With the list [A, B] and no code yet, A is chosen and its code stored; if the list becomes [C,
 * A], A is still found. Should A vanish, C takes over. Setting state while rendering ends after
 * one more pass, because the codes then agree.
 */
export function usePartnerChoice(): PartnerChoice {
  const partners = usePageState(workSpaceStore, state => state.workspaceItems)
  const [code, choose] = useState<string>()
  const chosen = partners.find(({ wkpCode }) => wkpCode === code) ?? partners[0]
  // The first partner stays chosen when a later list begins with another.
  if (chosen && chosen.wkpCode !== code) choose(chosen.wkpCode)
  return { partners, chosen, choose }
}

export const PartnerSelect = ({ choice: { partners, chosen, choose } }: { choice: PartnerChoice }) =>
  chosen && (
    <SettingsMenuSelect
      label="数字伙伴"
      value={chosen.wkpCode}
      onValueChange={choose}
      options={partners.map(({ wkpCode, wkpName }) => ({ value: wkpCode, label: wkpName }))}
      searchPlaceholder="搜索数字伙伴"
    />
  )

/** There is none, or their list hasn't come. */
export function NoPartner() {
  const { t } = useTranslation()
  const { initialized, errorMessage } = usePageState(workSpaceStore)
  if (!initialized) return <NotLoaded error={errorMessage} onRetry={() => workSpaceStore.ensureFresh(true)} />
  return <EmptyState title={t('settings.workspace.noWorkspaceSelected')} />
}
