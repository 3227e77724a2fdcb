import {
  mergeAndWriteMetadata,
  metadataFileState,
  ownSessionFolder,
  readMetadataFileFromDir,
  type ToolMetadata,
} from './session-side-files'

/** What models said about their tool calls, in all sessions: tool-use ids are unique. */
class ToolMetadataStore {
  readonly #records = new Map<string, ToolMetadata>()
  /** By session folder: the state in which its file was read last. */
  readonly #readStates = new Map<string, string>()
  #sessionFolder = ownSessionFolder()

  get size(): number {
    return this.#records.size
  }

  /** Takes over what the session's file holds. Changes go to this file from now on. */
  setSessionDir(folder: string): void {
    this.#sessionFolder = folder
    this.#readNews(folder)
  }

  /** With several sessions at work the caller names the folder of its own. */
  get(toolUseId: string, sessionFolder = this.#sessionFolder): ToolMetadata | undefined {
    if (!this.#records.has(toolUseId) && sessionFolder) this.#readNews(sessionFolder)
    return this.#records.get(toolUseId)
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

  /** The file grows with its session and is asked for at every tool call, so only a changed one is read. */
  #readNews(folder: string): void {
    const state = metadataFileState(folder)
    if (state === this.#readStates.get(folder)) return
    this.#readStates.set(folder, state)
    for (const [toolUseId, metadata] of Object.entries(readMetadataFileFromDir(folder))) {
      this.#records.set(toolUseId, metadata)
    }
  }
}

export const toolMetadataStore = new ToolMetadataStore()
