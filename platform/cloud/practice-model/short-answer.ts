const LONGEST_TITLE = 16
const LONGEST_QUOTE = 200

/** Answers what the program asks beside a conversation: titles, summaries, records. */
export function shortAnswer(prompt: string): string {
  // Without intelligence, nothing that it heard is worth keeping.
  if (prompt.includes('NO_MEMORY')) return 'NO_MEMORY'
  if (/short descriptive title/i.test(prompt)) return titleOf(prompt)
  if (/summar/i.test(prompt)) return summaryOf(prompt)
  if (/\bJSON\b/.test(prompt)) return /JSON array|JSON 数组|\[\s*\{/i.test(prompt) ? '[]' : '{}'
  return `练习模型收到了：${quote(prompt)}`
}

/** The beginning of what the user wrote first. */
function titleOf(prompt: string): string {
  const [, words = ''] =
    /^(?:selected )?user(?: messages?)?(?: \(first, last\))?:\s*([\s\S]*?)\s*(?:^latest assistant response:|^topic:)/im.exec(
      prompt,
    ) ?? []
  const sentence = words.split(/[，。！？!?；;\n]/).find(part => part.trim()) ?? ''
  const title = sentence.replace(/[#*`"“”]/g, '').trim()
  // Latin words would be cut in two.
  const cut = /^[\x20-\x7e]+$/.test(title) ? title.split(/\s+/).slice(0, 6).join(' ') : title.slice(0, LONGEST_TITLE)
  return cut || '新的对话'
}

/** What the user said, each message with its beginning. */
function summaryOf(prompt: string): string {
  const told = [...prompt.matchAll(/^User: (.+)$|<user-message>\n([\s\S]*?)\n<\/user-message>/gm)]
  const said = told.map(([, line, block]) =>
    quote((line ?? block ?? '').replace(/<([a-z][\w-]*)[^>]*>[\s\S]*?<\/\1>/g, '')),
  )
  const messages = said.filter(Boolean).slice(-12)
  if (messages.length === 0) return `内容的开头是：${quote(prompt.split(/to summarize:/i).at(-1) ?? '')}`
  return `用户在这次对话里说过：\n${messages.map(text => `- ${text}`).join('\n')}`
}

const quote = (text: string): string => text.replace(/\s+/g, ' ').trim().slice(0, LONGEST_QUOTE)
