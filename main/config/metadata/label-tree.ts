import { LABEL_ID_PATTERN, type LabelDefinition } from '../schemas/label-schema'
import { listLabels } from './label-config'

/** Every label of the tree: each before its children, and these before its next sibling. */
export const flattenLabels = (labels: readonly LabelDefinition[]): LabelDefinition[] =>
  labels.flatMap(label => [label, ...flattenLabels(label.children ?? [])])

export const findLabelById = (labels: readonly LabelDefinition[], id: string): LabelDefinition | undefined =>
  flattenLabels(labels).find(label => label.id === id)

export const collectAllIds = (labels: readonly LabelDefinition[]): Set<string> =>
  new Set(flattenLabels(labels).map(label => label.id))

/** A label that is gone is named after its id: "due-date" reads "Due Date". */
export const getLabelDisplayName = (labels: readonly LabelDefinition[], labelId: string): string =>
  findLabelById(labels, labelId)?.name ??
  labelId
    .split('-')
    .map(word => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ')

export const isValidLabelId = (workspaceRootPath: string, labelId: string): boolean =>
  findLabelById(listLabels(workspaceRootPath), labelId) !== undefined

export const isValidLabelIdFormat = (labelId: string | undefined): boolean => LABEL_ID_PATTERN.test(labelId ?? '')
