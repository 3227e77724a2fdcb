import { isRecord } from '../../../common/is-record'
import { getDefaultModelsForConnection } from '../../../common/model-catalogue'
import { safeJsonParse } from '../json-text'
import { getLlmConnection } from '../llm/llm-connections'
import { extractLabelId } from '../metadata/label-entry'
import { isValidLabelId } from '../metadata/label-tree'
import { schemaErrorToIssues, type ValidationIssue, type ValidationResult } from '../schemas/validation-result'
import { getStructuredStateStore } from '../structured-state/structured-state-store'
import {
  type AutomationsConfig,
  AutomationsConfigSchema,
  AutomationsDocumentSchema,
  isPromptAction,
  type PromptAction,
} from './automations-schema'
import { runMatcherSemanticValidations } from './matcher-checks'
import { AUTOMATIONS_CONFIG_FILE, DEPRECATED_EVENT_ALIASES } from './vocabulary'

const SHOWN_MODELS = 5

export type LoadableAutomations =
  { valid: true; errors: []; config: AutomationsConfig } | { valid: false; errors: string[]; config: null }

/** The configuration that the engine can run, or what is wrong with it. */
export function validateAutomationsConfig(content: unknown): LoadableAutomations {
  const parsed = AutomationsConfigSchema.safeParse(content)
  const faults = parsed.success
    ? runMatcherSemanticValidations(parsed.data, AUTOMATIONS_CONFIG_FILE).filter(({ severity }) => severity === 'error')
    : parsed.error.issues.map(({ path, message }) => ({ path: path.map(String).join('.'), message }))
  if (parsed.success && faults.length === 0) return { valid: true, errors: [], config: parsed.data }
  const errors = faults.map(({ path, message }) => (path ? `${path}: ${message}` : message))
  return { valid: false, errors, config: null }
}

export function validateAutomationsContent(jsonText: string, fileName = AUTOMATIONS_CONFIG_FILE): ValidationResult {
  let document: unknown
  try {
    document = safeJsonParse(jsonText)
  } catch (error) {
    const message = `Invalid JSON: ${error instanceof Error ? error.message : 'Unknown error'}`
    return toResult([{ file: fileName, path: '', message, severity: 'error' }])
  }
  return toResult(checkDocument(document, fileName))
}

/** Checks what the workspace has stored, also against its labels and the LLM connections. */
export function validateAutomations(workspaceRootPath: string): ValidationResult {
  const stored = getStructuredStateStore().loadWorkspaceDomain(workspaceRootPath, 'automations')
  const file = AUTOMATIONS_CONFIG_FILE
  if (!stored) {
    const message = 'No automations configuration found (no automations configured)'
    return toResult([{ file, path: '', message, severity: 'warning' }])
  }
  const issues = checkDocument(stored, file)
  if (issues.some(({ severity }) => severity === 'error')) return toResult(issues)
  try {
    for (const issue of checkReferences(stored, workspaceRootPath)) issues.push({ file, ...issue })
  } catch {
    // Labels or connections that can't be read say nothing about the automations.
  }
  return toResult(issues)
}

const toResult = (issues: readonly ValidationIssue[]): ValidationResult => {
  const errors = issues.filter(({ severity }) => severity === 'error')
  const warnings = issues.filter(({ severity }) => severity === 'warning')
  return { valid: errors.length === 0, errors, warnings }
}

function checkDocument(document: unknown, file: string): ValidationIssue[] {
  const parsed = AutomationsConfigSchema.safeParse(document)
  if (!parsed.success) return schemaErrorToIssues(parsed.error, file)
  const issues: ValidationIssue[] = []
  if (Object.values(parsed.data.automations).flat().length === 0) {
    issues.push({
      file,
      path: 'automations',
      message: 'No automations configured',
      severity: 'warning',
      suggestion: 'Add automation definitions under event names like SessionStatusChange, LabelAdd, etc.',
    })
  }
  const writtenNames = isRecord(document) && isRecord(document.automations) ? Object.keys(document.automations) : []
  for (const oldName of writtenNames) {
    const newName = DEPRECATED_EVENT_ALIASES.get(oldName)
    if (!newName) continue
    issues.push({
      file,
      path: `automations.${oldName}`,
      message: `Event '${oldName}' has been renamed to '${newName}'. The old name still works but is deprecated.`,
      severity: 'warning',
      suggestion: `Rename '${oldName}' to '${newName}' in your config`,
    })
  }
  return [...issues, ...runMatcherSemanticValidations(parsed.data, file)]
}

type Finding = Omit<ValidationIssue, 'file'>

function* checkReferences(stored: unknown, workspaceRootPath: string): Generator<Finding> {
  const { automations = {} } = AutomationsDocumentSchema.parse(stored)
  for (const [event, matchers] of Object.entries(automations)) {
    for (const [index, { labels = [], actions }] of matchers.entries()) {
      const path = `automations.${event}[${index}]`
      for (const id of labels.map(extractLabelId)) {
        if (isValidLabelId(workspaceRootPath, id)) continue
        yield {
          path: `${path}.labels`,
          message: `Label "${id}" does not exist in workspace`,
          severity: 'warning',
          suggestion: 'Create this label in Workspace settings or use an existing label ID',
        }
      }
      for (const action of actions.filter(isPromptAction)) yield* checkModel(action, `${path}.actions`)
    }
  }
}

function* checkModel({ llmConnection: slug, model }: PromptAction, path: string): Generator<Finding> {
  if (!slug) return
  const connection = getLlmConnection(slug)
  if (!connection) {
    yield {
      path,
      message: `LLM connection "${slug}" not found in config`,
      severity: 'error',
      suggestion: 'Check the connection slug in AI Settings or config.json',
    }
    return
  }
  const models = connection.models ?? getDefaultModelsForConnection(connection.providerType)
  const ids = models.map(entry => (typeof entry === 'string' ? entry : entry.id))
  // "sonnet" stands for "claude-sonnet-…", and a provider may put its own name before the model's.
  if (!model || ids.some(id => id.toLowerCase().includes(model.toLowerCase()))) return
  const more = ids.length > SHOWN_MODELS ? `, ... (${ids.length} total)` : ''
  yield {
    path,
    message: `Model "${model}" may not be available on connection "${slug}" (${connection.providerType})`,
    severity: 'warning',
    suggestion: `Available models: ${ids.slice(0, SHOWN_MODELS).join(', ')}${more}`,
  }
}
