import type { z } from 'zod'
import { REQUIRED_FIXED_STATUS_IDS, type WorkspaceStatusConfigSchema } from '../schemas/status-schema'
import { getStructuredStateStore } from '../structured-state/structured-state-store'
import { migrateStatusColors } from './color-migration'

/** The statuses of a workspace. Each session carries the id of one. */
export type StatusConfig = z.infer<typeof WorkspaceStatusConfigSchema>

export const getDefaultStatusConfig = (): StatusConfig => ({
  version: 1,
  defaultStatusId: 'todo',
  statuses: [
    { id: 'backlog', label: 'Backlog', category: 'open', isFixed: false, isDefault: true, order: 0 },
    { id: 'todo', label: 'Todo', category: 'open', isFixed: true, isDefault: false, order: 1 },
    { id: 'needs-review', label: 'Needs Review', category: 'open', isFixed: false, isDefault: true, order: 2 },
    { id: 'done', label: 'Done', category: 'closed', isFixed: true, isDefault: false, order: 3 },
    { id: 'cancelled', label: 'Cancelled', category: 'closed', isFixed: true, isDefault: false, order: 4 },
  ],
})

/** A workspace without statuses gets the default ones, which are stored at once. */
export function loadStatusConfig(workspaceRootPath: string): StatusConfig {
  const store = getStructuredStateStore()
  // The validators check a document before it is written; a slip in one definition must not hide all the others.
  const config = store.loadWorkspaceDomain(workspaceRootPath, 'statuses') as StatusConfig | null
  if (!config) {
    const defaults = getDefaultStatusConfig()
    store.saveWorkspaceDomain(workspaceRootPath, 'statuses', defaults)
    return defaults
  }
  const fixedIds = new Set(config.statuses.filter(status => status.isFixed === true).map(status => status.id))
  if (!REQUIRED_FIXED_STATUS_IDS.every(id => fixedIds.has(id))) {
    throw new Error('SQLite status configuration is missing required fixed statuses')
  }
  migrateStatusColors(config)
  return config
}
