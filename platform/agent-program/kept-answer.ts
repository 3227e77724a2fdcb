import { open } from 'node:fs/promises'
import { standingEntries } from './history'
import { conversationFile, parseEntry } from './session-store'

/** More than the longest answer that a model gives. */
const TAIL_BYTES = 4 * 1024 * 1024

/**
 * The text with which a conversation ends: when the application is killed, the program still keeps what has come of an
 * answer. Nothing when the conversation ends otherwise, or with a call.
 */
export async function readKeptAnswer(
  configFolder: string,
  conversationId: string,
): Promise<{ id: string; text: string } | undefined> {
  const lines = (await readTail(conversationFile(configFolder, conversationId))).trimEnd().split('\n')
  const last = parseEntry(lines.at(-1) ?? '')
  const entry = last?.type === 'piece' ? standingEntries(lines.flatMap(line => parseEntry(line) ?? [])).at(-1) : last
  if (entry?.type !== 'assistant' || entry.content.some(({ type }) => type === 'tool_use')) return undefined
  const text = entry.content.flatMap(block => (block.type === 'text' ? [block.text] : [])).join('')
  return text.trim() ? { id: entry.id, text } : undefined
}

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
