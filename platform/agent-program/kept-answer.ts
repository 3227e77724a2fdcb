import { open } from 'node:fs/promises'
import { isToolResult, isToolUse, type SessionEntry, standingEntries } from './history'
import { conversationFile, parseEntry } from './session-store'

/** More than the longest answer that a model gives. */
const TAIL_BYTES = 4 * 1024 * 1024

/** The text of one response. */
export interface KeptText {
  id: string
  text: string
  /** Tool calls follow it. */
  isStep: boolean
}

/** What was said since the last question, oldest first. An application that is killed may not have stored it yet. */
export async function readKeptTexts(configFolder: string, conversationId: string): Promise<KeptText[]> {
  const lines = (await readTail(conversationFile(configFolder, conversationId))).split('\n')
  const entries: SessionEntry[] = []
  for (const line of lines.toReversed()) {
    const entry = parseEntry(line)
    if (entry && isQuestion(entry)) break
    if (entry) entries.push(entry)
  }
  return standingEntries(entries.toReversed()).flatMap(entry => {
    if (entry.type !== 'assistant') return []
    const { id, content } = entry
    const text = content.flatMap(block => (block.type === 'text' ? [block.text] : [])).join('')
    return text.trim() ? [{ id, text, isStep: content.some(isToolUse) }] : []
  })
}

const isQuestion = (entry: SessionEntry): boolean =>
  entry.type === 'user' && !entry.isNote && !entry.content.some(isToolResult)

async function readTail(path: string): Promise<string> {
  const file = await open(path)
  try {
    const { size } = await file.stat()
    const length = Math.min(size, TAIL_BYTES)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length)
    return buffer.toString('utf8', 0, bytesRead)
  } finally {
    await file.close()
  }
}
