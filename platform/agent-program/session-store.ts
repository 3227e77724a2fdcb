import { randomUUID } from 'node:crypto'
import { appendFileSync, mkdirSync, readFileSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { ApiMessage, ApiResponse, RequestBlock, TextBlock } from '../agent-sdk/messages-api'
import type { ProgramOptions } from '../agent-sdk/protocol'
import { apiMessages, isToolResult, isToolUse, type SessionEntry, standingEntries, type UserEntry } from './history'
import type { KnownFiles } from './tools/known-files'

/** A conversation and its file, to which lines are only added. What is added is on disk afterwards. */
export class SessionStore implements KnownFiles {
  private readonly entries: SessionEntry[] = []
  private startsWithin = false

  constructor(
    /** Without a file the conversation is forgotten with the query. */
    private readonly file?: string,
    /** A subagent's conversation shares them with the one around it. */
    readonly knownIds = new Set<string>(),
  ) {}

  /** Nothing when there is no such conversation. */
  static load(file: string): SessionStore | undefined {
    let text: string
    try {
      text = readFileSync(file, 'utf8')
    } catch {
      return undefined
    }
    const store = new SessionStore(file)
    // The program may have been killed within its last line.
    store.startsWithin = text !== '' && !text.endsWith('\n')
    for (const line of text.split('\n')) {
      const entry = parseEntry(line)
      if (entry) store.remember(entry)
    }
    return store
  }

  /** A conversation of its own that begins like this one, up to and including the given response. */
  fork(file: string | undefined, lastResponse?: string): { store: SessionStore; isFound: boolean } {
    const end =
      this.entries.findLastIndex(
        entry => (entry.type === 'assistant' || entry.type === 'piece') && entry.id === lastResponse,
      ) + 1
    const store = new SessionStore(file)
    store.append(...(end > 0 ? this.entries.slice(0, end) : this.entries))
    return { store, isFound: lastResponse === undefined || end > 0 }
  }

  get isEmpty(): boolean {
    return this.entries.length === 0
  }

  /** Everything that a request for this model has to hold, perhaps after changes that are only planned. */
  messages(model: string, planned: readonly SessionEntry[] = []): ApiMessage[] {
    return apiMessages([...this.entries, ...planned], model)
  }

  get standing(): ReturnType<typeof standingEntries> {
    return standingEntries(this.entries)
  }

  /** Roughly how much the next request will hold. */
  get contextTokens(): number {
    let added = 0
    for (const entry of this.standing.toReversed()) {
      if (entry.type === 'assistant') return entry.contextTokens + added
      if (entry.type === 'user') added += estimateTokens(entry.content)
      if (entry.type === 'summary') return estimateTokens([{ type: 'text', text: entry.text }]) + added
    }
    return added
  }

  addUserMessage(content: string | RequestBlock[], promptId?: string): void {
    const blocks: RequestBlock[] = typeof content === 'string' ? [{ type: 'text', text: content }] : content
    this.append({ type: 'user', uuid: randomUUID(), content: blocks, ...(promptId && { promptIds: [promptId] }) })
  }

  addResponse({ id, content, usage, stop_reason }: ApiResponse, model: string): void {
    const { input_tokens, output_tokens, cache_read_input_tokens, cache_creation_input_tokens } = usage
    const cached = (cache_read_input_tokens ?? 0) + (cache_creation_input_tokens ?? 0)
    // Only the endpoint knows its window: when that is full, no count says more.
    const isFull = stop_reason === 'model_context_window_exceeded'
    const contextTokens = isFull ? Number.MAX_SAFE_INTEGER : input_tokens + cached + output_tokens
    this.append({ type: 'assistant', id, model, content, contextTokens })
  }

  /** A crash of the whole computer must not take what the user has read. */
  addPiece({ id, usage }: ApiResponse, model: string, text: string, isFirst: boolean): void {
    this.append({ type: 'piece', id, model, text, contextTokens: usage.input_tokens, isFirst })
  }

  /** The user's message that waits for an answer; nothing while the results of tools do. */
  get openQuestion(): UserEntry | undefined {
    const last = this.entries.at(-1)
    return last?.type === 'user' && !last.content.some(isToolResult) && !last.isNote ? last : undefined
  }

  /** Whether the endpoint, which had answered before, has refused the conversation since for a reason that nobody knows. */
  get wasRefused(): boolean {
    const answered = this.entries.findLastIndex(({ type }) => type === 'assistant' || type === 'summary')
    return answered >= 0 && this.entries.findLastIndex(({ type }) => type === 'refused') > answered
  }

  /** What the application has to tell the model behind the results of its calls. */
  addNotes(content: TextBlock[], promptIds?: string[]): void {
    if (content.length > 0) this.append({ type: 'user', uuid: randomUUID(), content, isNote: true, promptIds })
  }

  holdsPrompt(promptId: string): boolean {
    return this.entries.some(entry => entry.type === 'user' && entry.promptIds?.includes(promptId))
  }

  /** What a response has a tool read is known to the next one only, and to none behind a summary. */
  stateOfFile(realPath: string): string | undefined {
    const summary = this.entries.findLastIndex(({ type }) => type === 'summary')
    const response = this.entries.findLastIndex(({ type }) => type === 'assistant')
    const seen = this.entries.findLast(
      (entry, place) =>
        entry.type === 'file' && entry.path === realPath && place > summary && (entry.isWritten || place < response),
    )
    return seen?.type === 'file' ? seen.state : undefined
  }

  noteFile(path: string, state: string, isWritten?: boolean): void {
    if (this.stateOfFile(path) !== state) this.append({ type: 'file', path, state, isWritten })
  }

  /** The given id, unless it has another form or occurred before. Ids lead to places in the conversation. */
  acceptId(id: string | undefined, prefix: 'msg_' | 'toolu_'): string {
    const form = prefix === 'msg_' ? /^msg_[A-Za-z0-9]+$/ : /^[\w-]+$/
    const accepted = id && form.test(id) && !this.knownIds.has(id) ? id : prefix + randomUUID().replaceAll('-', '')
    this.knownIds.add(accepted)
    return accepted
  }

  append(...entries: SessionEntry[]): void {
    for (const entry of entries) this.remember(entry)
    if (!this.file || entries.length === 0) return
    const lines = entries.map(entry => `${JSON.stringify(entry)}\n`).join('')
    const text = this.startsWithin ? `\n${lines}` : lines
    this.startsWithin = false
    if (this.entries.length === entries.length) mkdirSync(dirname(this.file), { recursive: true, mode: 0o700 })
    appendFileSync(this.file, text, { mode: 0o600 })
  }

  private remember(entry: SessionEntry): void {
    this.entries.push(entry)
    if (entry.type !== 'assistant' && entry.type !== 'piece') return
    this.knownIds.add(entry.id)
    if (entry.type === 'piece') return
    for (const { id } of entry.content.filter(isToolUse)) this.knownIds.add(id)
  }
}

export interface OpenedSession {
  id: string
  store: SessionStore
  /** False: the response that the fork was to end with is not there. */
  isForkPointFound: boolean
}

export const conversationFile = (configFolder: string, id: string): string =>
  join(configFolder, 'sessions', `${id}.jsonl`)

/** With those of its subagents. */
export async function removeConversation(configFolder: string, id: string): Promise<void> {
  const folder = dirname(conversationFile(configFolder, id))
  const names = await readdir(folder).catch(() => [])
  await Promise.all(
    names.filter(name => name.startsWith(`${id}.`)).map(name => rm(join(folder, name), { force: true })),
  )
}

/** Nothing when the conversation to resume does not exist. */
export function openSession(
  configFolder: string,
  { resume, forkSession, resumeSessionAt, persistSession }: ProgramOptions,
): OpenedSession | undefined {
  const fileOf = (id: string) => conversationFile(configFolder, id)
  const id = resume !== undefined && !forkSession ? resume : randomUUID()
  const file = persistSession === false ? undefined : fileOf(id)
  if (resume === undefined) return { id, store: new SessionStore(file), isForkPointFound: true }

  const stored = /^[\w-]+$/.test(resume) ? SessionStore.load(fileOf(resume)) : undefined
  if (!stored) return undefined
  if (!forkSession && file) return { id, store: stored, isForkPointFound: true }
  const { store, isFound } = stored.fork(file, forkSession ? resumeSessionAt : undefined)
  return { id, store, isForkPointFound: isFound }
}

/** Nothing for a line that is damaged: the conversation goes on without it. */
export function parseEntry(line: string): SessionEntry | undefined {
  if (!line) return undefined
  try {
    const entry: Partial<SessionEntry> | null = JSON.parse(line)
    return isWhole(entry) ? entry : undefined
  } catch {
    return undefined
  }
}

/** The blocks of a message are as this class wrote them. */
function isWhole(entry: Partial<SessionEntry> | null): entry is SessionEntry {
  if (entry?.type === 'user' || entry?.type === 'assistant') return Array.isArray(entry.content)
  if (entry?.type === 'file') return typeof entry.path === 'string' && typeof entry.state === 'string'
  return entry?.type === 'summary' || entry?.type === 'piece'
    ? typeof entry.text === 'string'
    : entry?.type === 'withdrawn' || entry?.type === 'refused'
}

const IMAGE_TOKENS = 1_600

function estimateTokens(content: readonly RequestBlock[]): number {
  let tokens = 0
  for (const block of content) {
    if (block.type === 'text') tokens += block.text.length / 3
    if (block.type === 'image') tokens += IMAGE_TOKENS
    if (block.type === 'tool_result') {
      tokens += typeof block.content === 'string' ? block.content.length / 3 : estimateTokens(block.content)
    }
  }
  return Math.round(tokens)
}
