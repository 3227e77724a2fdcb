/*
 * Collects the apps that an agent's manifest refers to, one entry per app code, preferring the
 * name and icon of the given app list over those in the manifest.
 */
import type { CloudAppRow } from '../../../common/cloud/apps'
import { isRecord } from '../../../common/is-record'
import type { RunnableAgent } from '../../../common/partners/runnable-agent'
import { firstNonEmptyString, readArray } from '../../shell/cloud/read-fields'

export interface RunnableAgentRelatedApp {
  appCode: string
  name: string
  icon: string | null
}

/** The apps that an agent works with. Nobody has checked these fields of its manifest. */
export function getRunnableAgentRelatedApps(
  { manifest }: Pick<RunnableAgent, 'manifest'>,
  apps: readonly CloudAppRow[],
): RunnableAgentRelatedApp[] {
  const related = new Map<string, RunnableAgentRelatedApp>()
  // The single binding goes first, so it leads the result and wins over a repeated code in the
  // list. Entries that aren't records are dropped.
  for (const binding of [manifest.appBinding, ...readArray(manifest.appBindings)].filter(isRecord)) {
    const appCode = firstNonEmptyString(binding.appRef)
    if (!appCode || related.has(appCode)) continue
    // Undefined for an app outside the list; its name then comes from the binding, or is the code
    // itself.
    const app = apps.find(({ code }) => code === appCode)
    related.set(appCode, {
      appCode,
      name: firstNonEmptyString(app?.name, binding.appName) ?? appCode,
      icon: firstNonEmptyString(app?.icon, binding.appIcon) ?? null,
    })
  }
  return [...related.values()]
}
