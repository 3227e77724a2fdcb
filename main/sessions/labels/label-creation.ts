/*
 * Adds labels to a workspace's stored label tree, either on request or because an entry names one
 * that is missing. A creation loads the config, derives a free id from the name, hangs the label
 * under its parent or at the root, and saves the whole config. The check for missing labels goes
 * through the same creation, one entry after the other, so each entry sees what the earlier ones
 * added.
 */
import { loadLabelConfig, saveLabelConfig } from '../../config/metadata/label-config'
import { formatLabelEntry, parseLabelEntry } from '../../config/metadata/label-entry'
import {
  collectAllIds,
  findLabelById,
  getLabelDisplayName,
  isValidLabelIdFormat,
} from '../../config/metadata/label-tree'
import type { LabelDefinition } from '../../config/schemas/label-schema'

const MAX_SLUG_LENGTH = 30
const NEW_LABEL_COLOR = 'foreground/50'

export interface NewLabel extends Pick<LabelDefinition, 'name' | 'color' | 'valueType'> {
  parentId?: string
}

/** Adds a label to the workspace's tree. Its id follows from its name, which needs a letter or digit. */
export function createLabel(workspaceRootPath: string, { parentId, ...fields }: NewLabel): LabelDefinition {
  const config = loadLabelConfig(workspaceRootPath)
  const label: LabelDefinition = {
    id: uniqueId(generateLabelSlug(fields.name), collectAllIds(config.labels)),
    ...fields,
  }
  if (parentId) {
    const parent = findLabelById(config.labels, parentId)
    // Thrown before the save, so a wrong parent leaves the stored tree as it was.
    if (!parent) throw new Error(`Parent label '${parentId}' not found`)
    parent.children = [...(parent.children ?? []), label]
  } else {
    config.labels.push(label)
  }
  saveLabelConfig(workspaceRootPath, config)
  return label
}

/**
 * Trims dashes after the cut, because the cut itself can end on one: 29 letters, a blank and a "b"
 * are cut to 29 letters and a dash, which then goes.
 */
export const generateLabelSlug = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, MAX_SLUG_LENGTH)
    .replace(/^-|-$/g, '')

/**
 * Ids are unique over the whole tree, not just among siblings. With "bug" and "bug-2" taken, the
 * next is "bug-3". The suffix comes after the cut and may exceed the slug's maximum length.
 */
function uniqueId(slug: string, takenIds: ReadonlySet<string>): string {
  let id = slug
  for (let number = 2; takenIds.has(id); number++) id = `${slug}-${number}`
  return id
}

/** Gives the entries back after creating the labels that they name and the workspace lacks. */
export const ensureLabelsExist = (workspaceRootPath: string, entries: readonly string[]): string[] =>
  entries.map(entry => {
    const { id, rawValue } = parseLabelEntry(entry)
    // Loaded anew for each entry. With one load for them all, two entries for the same missing
    // label would create it twice.
    const { labels } = loadLabelConfig(workspaceRootPath)
    // An id of the wrong format can't become a label, so its entry passes through unchanged.
    if (findLabelById(labels, id) || !isValidLabelIdFormat(id)) return entry
    // The display name is turned into a slug again, which may differ from the id asked for. The
    // entry is therefore rebuilt from the id that the label really got.
    const label = createLabel(workspaceRootPath, { name: getLabelDisplayName(labels, id), color: NEW_LABEL_COLOR })
    return formatLabelEntry(label.id, rawValue)
  })
