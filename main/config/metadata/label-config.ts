/*
 * Reads and writes the label tree of a workspace as the 'labels' document of the structured state
 * store. Loading stores the defaults when there is no document yet, and converts older colours in
 * the tree that it returns. Listing goes through the same load, so even a plain read can write.
 */
import type { z } from 'zod'
import type { LabelDefinition, WorkspaceLabelConfigSchema } from '../schemas/label-schema'
import { getStructuredStateStore } from '../structured-state/structured-state-store'
import { migrateLabelColors } from './color-migration'

/** The label tree of a workspace. */
export type LabelConfig = z.infer<typeof WorkspaceLabelConfigSchema>

const label = (id: string, name: string, light: string, dark: string): LabelDefinition => ({
  id,
  name,
  color: { light, dark },
})

/**
 * Builds a new tree on each call, so a caller may change its copy. Ids must differ across all
 * levels, because lookups search the flattened tree and take the first match.
 */
export const getDefaultLabelConfig = (): LabelConfig => ({
  version: 1,
  labels: [
    {
      ...label('development', 'Development', '#3B82F6', '#60A5FA'),
      children: [
        label('code', 'Code', '#4F46E5', '#818CF8'),
        label('bug', 'Bug', '#0EA5E9', '#38BDF8'),
        label('automation', 'Automation', '#06B6D4', '#22D3EE'),
      ],
    },
    {
      ...label('content', 'Content', '#8B5CF6', '#A78BFA'),
      children: [
        label('writing', 'Writing', '#7C3AED', '#C4B5FD'),
        label('research', 'Research', '#A855F7', '#C084FC'),
        label('design', 'Design', '#D946EF', '#E879F9'),
      ],
    },
    { ...label('priority', 'Priority', '#F59E0B', '#FBBF24'), valueType: 'number' },
    { id: 'project', name: 'Project', color: 'foreground/50', valueType: 'string' },
  ],
})

/** A workspace without labels gets the default ones, which are stored at once. */
export function loadLabelConfig(workspaceRootPath: string): LabelConfig {
  // The validators check a document before it is written; a slip in one definition must not hide all the others.
  const config = getStructuredStateStore().loadWorkspaceDomain(workspaceRootPath, 'labels') as LabelConfig | null
  // Only a missing document brings the defaults. One with an empty label list is returned as it
  // is, so deleted labels don't come back.
  if (!config) {
    const defaults = getDefaultLabelConfig()
    saveLabelConfig(workspaceRootPath, defaults)
    return defaults
  }
  // The answer whether anything changed is ignored and nothing is saved at this point.
  migrateLabelColors(config)
  return config
}

export const saveLabelConfig = (workspaceRootPath: string, config: LabelConfig): void =>
  getStructuredStateStore().saveWorkspaceDomain(workspaceRootPath, 'labels', config)

export const listLabels = (workspaceRootPath: string): LabelDefinition[] => loadLabelConfig(workspaceRootPath).labels
