import { errorText } from '../../../common/error-text'
import { failureCode } from '../../../platform/dingtalk/stream-connection'
import { log } from '../../logging/product-log'

const REPLY_TIMEOUT_MS = 10_000

/** Whoever knows the webhook can speak for the robot, so no error text holds it. */
export async function sendDingTalkMarkdown(webhook: string, title: string, text: string): Promise<void> {
  const response = await fetch(webhook, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ msgtype: 'markdown', markdown: { title, text: text.replaceAll('\r\n', '\n').trim() } }),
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
    await sendDingTalkMarkdown(webhook, 'Korvane', text)
    return true
  } catch (error) {
    log.warn('[gateway] DingTalk markdown send failed:', errorText(error))
    return false
  }
}
