/*
 * Describes the statuses of a workspace and names the ids that the system relies on. The schemas
 * look at each entry by itself; they don't compare entries with each other, with the fixed ids or
 * with defaultStatusId.
 */
import { z } from 'zod'
import { EntityColorSchema } from '../entity-color'

export const STATUS_CONFIG_FILE = 'statuses/config.json'

/** The statuses that the system itself sets and looks for. */
export const REQUIRED_FIXED_STATUS_IDS = ['todo', 'done', 'cancelled'] as const

/**
 * Any text passes, the empty string included.
 */
export const StatusIconSchema = z.string()

/** One status of a workspace. */
export const StatusConfigSchema = z.object({
  id: z.string().regex(/^[a-z0-9-]+$/, 'Status ID must be lowercase alphanumeric with hyphens'),
  label: z.string().min(1, 'Status label is required'),
  color: EntityColorSchema.optional(),
  icon: StatusIconSchema.optional(),
  category: z.enum(['open', 'closed']),
  isFixed: z.boolean(),
  isDefault: z.boolean(),
  order: z.int().min(0),
})

export const WorkspaceStatusConfigSchema = z.object({
  version: z.int().min(1),
  statuses: z.array(StatusConfigSchema),
  defaultStatusId: z.string().min(1),
})
