import type { LlmConnection, LlmModelEntry } from '../../../common/config/llm-connection'
import type { Workspace } from '../../../common/config/stored-config'
import { changeWorkspaceConfigs } from './workspace-defaults'

interface ModelRename {
  from: string
  to: string
  /** The version in a model's display name, before and after. */
  version: readonly [string, string]
}

/** In this order an Opus 4.5 reaches 4.7 in one start. */
const MODEL_RENAMES: readonly ModelRename[] = [
  { from: 'claude-opus-4-5-20251101', to: 'claude-opus-4-6', version: ['4.5', '4.6'] },
  { from: 'claude-sonnet-4-5-20250929', to: 'claude-sonnet-4-6', version: ['4.5', '4.6'] },
  { from: 'claude-opus-4-6', to: 'claude-opus-4-7', version: ['4.6', '4.7'] },
]

export const modelEntryId = (entry: LlmModelEntry): string => (typeof entry === 'string' ? entry : entry.id)

/** The id of the model or of its successor. */
export const currentModelId = (modelId: string): string =>
  MODEL_RENAMES.reduce((id, { from, to }) => (id === from ? to : id), modelId)

/** Only for the provider's own connections: a compatible endpoint has its own ids. */
export function renameConnectionModels(connection: LlmConnection): void {
  if (connection.providerType !== 'anthropic') return
  if (connection.defaultModel) connection.defaultModel = currentModelId(connection.defaultModel)
  if (connection.models) connection.models = MODEL_RENAMES.reduce(renameModel, connection.models)
}

function renameModel(models: LlmModelEntry[], { from, to, version }: ModelRename): LlmModelEntry[] {
  if (models.some(entry => modelEntryId(entry) === to)) return models.filter(entry => modelEntryId(entry) !== from)
  return models.map(entry => {
    if (modelEntryId(entry) !== from) return entry
    if (typeof entry === 'string') return to
    return { ...entry, id: to, ...(entry.name && { name: entry.name.replace(...version) }) }
  })
}

export function renameWorkspaceModels(workspaces: readonly Workspace[]): void {
  changeWorkspaceConfigs(workspaces, 'Failed to update the default models of workspaces:', ({ defaults }) => {
    const modelId = defaults.model && currentModelId(defaults.model)
    if (modelId === defaults.model) return false
    defaults.model = modelId
    return true
  })
}
