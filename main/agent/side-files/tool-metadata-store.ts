import {
  mergeAndWriteMetadata,
  ownSessionFolder,
  readMetadataFileFromDir,
  type ToolMetadata,
} from './session-side-files'

/** What models said about their tool calls, in all sessions: tool-use ids are unique. */
class ToolMetadataStore {
  readonly #records = new Map<string, ToolMetadata>()
  #sessionFolder = ownSessionFolder()

  get size(): number {
    return this.#records.size
  }

  /** Takes over what the session's file holds. Changes go to this file from now on. */
  setSessionDir(folder: string): void {
    this.#sessionFolder = folder
    for (const [toolUseId, metadata] of Object.entries(readMetadataFileFromDir(folder))) {
      this.#records.set(toolUseId, metadata)
    }
  }

  /** With several sessions at work the caller names the folder of its own. */
  get(toolUseId: string, sessionFolder = this.#sessionFolder): ToolMetadata | undefined {
    const known = this.#records.get(toolUseId)
    if (known || !sessionFolder) return known
    const stored = new Map(Object.entries(readMetadataFileFromDir(sessionFolder))).get(toolUseId)
    if (stored) this.#records.set(toolUseId, stored)
    return stored
  }

  set(toolUseId: string, metadata: ToolMetadata): void {
    this.#records.set(toolUseId, metadata)
    mergeAndWriteMetadata(records => {
      records[toolUseId] = metadata
    }, this.#sessionFolder)
  }

  delete(toolUseId: string): void {
    this.#records.delete(toolUseId)
    mergeAndWriteMetadata(records => {
      delete records[toolUseId]
    }, this.#sessionFolder)
  }
}

export const toolMetadataStore = new ToolMetadataStore()
