import { cutText } from '../../../common/cut-text'
import { errorText } from '../../../common/error-text'
import { failureCode } from '../../../platform/dingtalk/stream-connection'
import { log } from '../../logging/product-log'

const REPLY_TIMEOUT_MS = 10_000

/** DingTalk refuses a message above 20,000 bytes, and a character has three or four. */
const MAX_CHARS = 4_500

/** Parts a long text between its paragraphs or lines, where that is possible. A block of code goes on in the next part. */
function splitForChat(text: string): string[] {
  const parts: string[] = []
  let rest = text.replaceAll('\r\n', '\n').trim()
  while (rest.length > MAX_CHARS) {
    const head = cutText(rest, MAX_CHARS)
    const end = ['\n\n', '\n'].map(pause => head.lastIndexOf(pause)).find(place => place > MAX_CHARS / 2) ?? head.length
    const part = rest.slice(0, end)
    rest = rest.slice(end).replace(/^\n+/, '')
    const fence = findOpenFence(part)
    parts.push(fence ? `${part}\n${fence.marks}` : part)
    if (fence) rest = `${fence.line}\n${rest}`
  }
  return [...parts, rest]
}

/** The line that begins the block of code in which a text ends. */
function findOpenFence(text: string): { line: string; marks: string } | undefined {
  let open: { line: string; marks: string } | undefined
  for (const [line, marks = '', language = ''] of text.matchAll(/^ {0,3}(`{3,}|~{3,})(.*)$/gm)) {
    if (!open) open = { line: cutText(line, 100), marks }
    else if (marks.startsWith(open.marks) && !language.trim()) open = undefined
  }
  return open
}

/** Whoever knows the webhook can speak for the robot, so no error text holds it. */
export async function sendDingTalkMarkdown(webhook: string, title: string, text: string): Promise<void> {
  const response = await fetch(webhook, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ msgtype: 'markdown', markdown: { title, text } }),
    signal: AbortSignal.timeout(REPLY_TIMEOUT_MS),
  }).catch(error => {
    throw new Error(`DingTalk webhook failed: ${failureCode(error)}`)
  })
  const { errcode = 0 } = Object(await response.json().catch(() => undefined))
  if (!response.ok) throw new Error(`DingTalk webhook failed: HTTP ${response.status}`)
  if (Number(errcode) !== 0) throw new Error(`DingTalk webhook failed: errcode ${Number(errcode)}`)
}

/** Tells whether the text arrived; never fails, and never tries twice. */
export async function sendMarkdownByWebhook(webhook: string | undefined, text: string): Promise<boolean> {
  if (!webhook) {
    log.warn('[gateway] DingTalk message has no sessionWebhook; cannot send markdown reply')
    return false
  }
  try {
    for (const part of splitForChat(text)) await sendDingTalkMarkdown(webhook, 'Korvane', part)
    return true
  } catch (error) {
    log.warn('[gateway] DingTalk markdown send failed:', errorText(error))
    return false
  }
}
