/*
 * Checks the statuses and labels of a workspace. Statuses come either from the structured store or
 * as JSON text, and both ways meet in the same rules. Labels come as text and form a tree: it is
 * flattened once into a list with paths for the ID and rule checks, while the depth check walks
 * the tree itself. The rules add to one report and don't stop at the first finding, so one pass
 * can return several issues.
 */
import { validateAutoLabelRule } from '../metadata/auto-label-rule'
import { type LabelDefinition, MAX_LABEL_DEPTH, WorkspaceLabelConfigSchema } from '../schemas/label-schema'
import { REQUIRED_FIXED_STATUS_IDS, STATUS_CONFIG_FILE, WorkspaceStatusConfigSchema } from '../schemas/status-schema'
import type { ValidationResult } from '../schemas/validation-result'
import { getStructuredStateStore } from '../structured-state/structured-state-store'
import { checkDocument, checkJsonText, messageOf, singleError, VALID, type ValidationReport } from './validation-report'

/**
 * A workspace with no stored statuses is valid. If loading throws, the failure becomes an error in
 * the result, so callers needn't catch it.
 */
export function validateStatuses(workspaceRootPath: string): ValidationResult {
  try {
    const stored = getStructuredStateStore().loadWorkspaceDomain(workspaceRootPath, 'statuses')
    return stored ? checkStatuses(stored) : VALID
  } catch (error) {
    return singleError(STATUS_CONFIG_FILE, `Cannot read SQLite status config: ${messageOf(error)}`)
  }
}

export const validateStatusesContent = (jsonText: string): ValidationResult =>
  checkJsonText(jsonText, STATUS_CONFIG_FILE, checkStatuses)

/**
 * The rules may rely on the form of the document, since the schema has accepted it before they
 * run. They don't depend on each other: a missing required status, for instance, doesn't keep
 * duplicates from being reported.
 */
const checkStatuses = (document: unknown): ValidationResult =>
  checkDocument(document, WorkspaceStatusConfigSchema, STATUS_CONFIG_FILE, ({ statuses, defaultStatusId }, report) => {
    const ids = new Set(statuses.map(status => status.id))
    for (const id of REQUIRED_FIXED_STATUS_IDS) {
      if (ids.has(id)) continue
      report.error(
        'statuses',
        `Required fixed status '${id}' is missing`,
        `Add the '${id}' status - it's required for the system to function`,
      )
    }
    for (const [index, { id }] of statuses.entries()) {
      // `findIndex` gives the first status with this ID, so only the repeats are reported. With
      // `a`, `b`, `a`, index 0 finds itself and passes, while index 2 finds 0 and is an error.
      if (statuses.findIndex(status => status.id === id) === index) continue
      report.error(`statuses[id=${id}]`, `Duplicate status ID '${id}'`, 'Each status must have a unique ID')
    }
    if (!ids.has(defaultStatusId)) {
      report.error(
        'defaultStatusId',
        `Default status '${defaultStatusId}' does not exist in statuses array`,
        'Set defaultStatusId to an existing status ID (typically "todo")',
      )
    }
    for (const { id, isFixed } of statuses) {
      // Only the required IDs are expected to be fixed; other statuses may leave the flag out.
      // Since this is a warning, the document stays valid.
      if (isFixed || !REQUIRED_FIXED_STATUS_IDS.some(fixedId => fixedId === id)) continue
      report.warning(
        `statuses[id=${id}].isFixed`,
        `Status '${id}' should have isFixed: true`,
        'This is a required system status and should be marked as fixed',
      )
    }
    // A missing open category makes the document invalid, whereas a missing closed one, below,
    // only gives a warning.
    if (!statuses.some(status => status.category === 'open')) {
      report.error('statuses', 'No status with category "open" - sessions will not appear in inbox')
    }
    if (!statuses.some(status => status.category === 'closed')) {
      report.warning('statuses', 'No status with category "closed" - sessions cannot be archived')
    }
  })

const LABEL_CONFIG_FILE = 'labels/config.json'

export const validateLabelsContent = (jsonText: string): ValidationResult =>
  checkJsonText(jsonText, LABEL_CONFIG_FILE, document =>
    checkDocument(document, WorkspaceLabelConfigSchema, LABEL_CONFIG_FILE, ({ labels }, report) => {
      // The ID and rule checks share this list, so their paths are built in the same way.
      const placedLabels = placeLabels(labels, 'labels')
      checkUniqueIds(placedLabels, report)
      checkDepth(labels, 'labels', 1, report)
      checkAutoRules(placedLabels, report)
    }),
  )

interface PlacedLabel {
  label: LabelDefinition
  path: string
}

/** Every label of the tree with its path, each before its children and these before its next sibling. */
const placeLabels = (labels: readonly LabelDefinition[], listPath: string): PlacedLabel[] =>
  labels.flatMap((label, index) => {
    // The path grows with the nesting: the second child of the first label gets
    // `labels[0].children[1]`. A label without children adds just itself.
    const path = `${listPath}[${index}]`
    return [{ label, path }, ...placeLabels(label.children ?? [], `${path}.children`)]
  })

/**
 * IDs are compared across the whole tree, not just among siblings. Because parents come before
 * their children in the list, a child that repeats its parent's ID is the one reported.
 */
function checkUniqueIds(placedLabels: readonly PlacedLabel[], report: ValidationReport): void {
  const ids = new Set<string>()
  for (const { label, path } of placedLabels) {
    if (ids.has(label.id)) {
      report.error(
        `${path}.id`,
        `Duplicate label ID '${label.id}' — IDs must be globally unique across the tree`,
        'Each label must have a unique ID regardless of nesting level',
      )
    }
    ids.add(label.id)
  }
}

function checkDepth(
  labels: readonly LabelDefinition[],
  listPath: string,
  level: number,
  report: ValidationReport,
): void {
  // The level belongs to the list, starting at 1 for the top one, so a list exactly at the maximum
  // is still accepted. Too deep a list gives one error, however many labels it has, and the walk
  // stops there; other branches are still checked. An empty list never counts as a level.
  if (labels.length > 0 && level > MAX_LABEL_DEPTH) {
    report.error(
      listPath,
      `Label tree exceeds maximum depth of ${MAX_LABEL_DEPTH} levels`,
      `Flatten the hierarchy — ${MAX_LABEL_DEPTH} levels should be sufficient for any organization scheme`,
    )
    return
  }
  for (const [index, { children = [] }] of labels.entries()) {
    checkDepth(children, `${listPath}[${index}].children`, level + 1, report)
  }
}

function checkAutoRules(placedLabels: readonly PlacedLabel[], report: ValidationReport): void {
  for (const { label, path } of placedLabels) {
    for (const [index, { pattern, flags }] of (label.autoRules ?? []).entries()) {
      // The path names the pattern for whatever the rule check returns, although the flags are
      // passed to it as well.
      const rulePath = `${path}.autoRules[${index}].pattern`
      const { errors, warnings } = validateAutoLabelRule(pattern, flags)
      // An error here makes the whole label document invalid; a warning doesn't, and it carries no
      // suggestion.
      for (const message of errors) report.error(rulePath, message, 'Fix the regex pattern or remove the rule')
      for (const message of warnings) report.warning(rulePath, message)
    }
  }
}
