import type { Tool } from '@modelcontextprotocol/sdk/types.js'

/** About a quarter of what a model reads at once. All tools go along with every message, and other sources have some too. */
const MOST_CHARACTERS = 200_000

/** A source's tools as far as their descriptions leave room for a conversation, and the names of the others. */
export function affordableTools(tools: readonly Tool[]): { offered: Tool[]; leftOut: string[] } {
  const offered: Tool[] = []
  const leftOut: string[] = []
  let room = MOST_CHARACTERS
  for (const tool of tools) {
    const size = JSON.stringify(tool).length
    if (size > room) {
      leftOut.push(tool.name)
      continue
    }
    room -= size
    offered.push(tool)
  }
  return { offered, leftOut }
}
