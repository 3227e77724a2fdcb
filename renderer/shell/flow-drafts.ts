import { authStore } from './account/auth-store'

const NEW_APP = 'new-'

const keyStart = () => `flowDraft:${authStore.state.currentUserInfo?.id ?? ''}:`

/** Where the flow editor keeps unsaved work on an app. An app that was never saved has no code, but an id of its own. */
export const draftKeyOf = ({ appCode, newAppId }: { appCode?: string; newAppId?: string | null }): string =>
  keyStart() + (appCode || (newAppId ? NEW_APP + newAppId : ''))

/** The ids of new apps that were begun and not saved. */
export function listNewAppDrafts(): string[] {
  const start = keyStart() + NEW_APP
  return Object.keys(localStorage).flatMap(key => (key.startsWith(start) ? key.slice(start.length) : []))
}
