const CONTROL_MENTION_PATTERN = /\[agent:[^\]\r\n]+\]|\[skill:persist-agent\]|\[skill:modify-agent\]/gi

/** A message as its writer should see it: without the tokens that only steer the agent. */
export function sanitizeUserVisibleMessageContent(content: string): string {
  const controls = content.match(CONTROL_MENTION_PATTERN)?.map(token => token.toLowerCase())
  if (!controls) return content
  if (controls.includes('[skill:persist-agent]')) return '创建一个新的智能体。'
  if (!controls.includes('[skill:modify-agent]')) return cleanWhitespace(content.replace(CONTROL_MENTION_PATTERN, ''))
  const opening = content.includes('改进') ? '请帮我改进这个智能体。' : '请帮我修改这个智能体。'
  // The first paragraph is the program's own.
  const [, ...paragraphs] = content.split(/\n\s*\n/)
  const context = cleanWhitespace(paragraphs.join('\n\n'))
  return context ? `${opening}\n\n${context}` : opening
}

const cleanWhitespace = (text: string): string =>
  text
    .replace(/[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
