/*
 * Answers one address in two ways: as an HTML page, or as the JSON list of codes that the page's
 * script asks for. The page is sent without codes; its script fetches them every second and fills
 * a copy of the template for each, or shows a notice when there are none or the fetch fails. Each
 * fetch reaches `inbox.read()`, which notes the time, so that an open page keeps `send` from
 * opening another.
 */
import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { App_Name } from '../../common/app-constants'
import { sendJson } from './http'
import type { Inbox } from './inbox'

/** The page itself, and with "?messages" what it shows. */
export function serveInbox(inbox: Inbox, request: IncomingMessage, response: ServerResponse): void {
  // The script fetches the relative address `?messages`, which keeps the page's path and replaces
  // its query. Only the very end counts: `?messages&x=1` gets the page.
  if (request.url?.endsWith('?messages')) {
    sendJson(response, 200, inbox.read())
    return
  }
  // New for each response, and the header and both inline tags must carry the same value. The
  // policy forbids what it doesn't list: a style or script without the nonce is ignored, and
  // without `connect-src 'self'` the polling would fail.
  const nonce = randomBytes(16).toString('base64')
  response.writeHead(200, {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    'referrer-policy': 'no-referrer',
    'content-security-policy': `default-src 'none'; style-src 'nonce-${nonce}'; script-src 'nonce-${nonce}'; connect-src 'self'; img-src data:; frame-ancestors 'none'`,
  })
  response.end(page(nonce))
}

/**
 * STYLE and SCRIPT stand further down, which works because they are read only when a request calls
 * this, after the module has loaded.
 */
const page = (nonce: string): string => `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<link rel="icon" href="data:,">
<title>验证码 · ${App_Name}</title>
<style nonce="${nonce}">${STYLE}</style>
<main>
  <header>
    <svg viewBox="0 0 24 24" aria-hidden="true"><path d="M3.5 7.5 12 13l8.5-5.5"/><rect x="3" y="5" width="18" height="14" rx="3"/></svg>
    <h1>验证码</h1>
    <p>${App_Name} 正在使用本机的云端，不会发送短信和邮件。<br>您的验证码会立刻显示在这里。</p>
  </header>
  <ul id="messages" aria-live="polite"></ul>
  <p id="empty" hidden>还没有验证码。请在登录窗口点击“获取验证码”。</p>
  <p id="gone" hidden>云端已停止。重新启动程序后会有新的收件页面。</p>
</main>
<template id="message">
  <li>
    <div class="about"><strong></strong><span></span></div>
    <output></output>
    <div class="end"><span></span><button type="button">复制</button></div>
  </li>
</template>
<script nonce="${nonce}">${SCRIPT}</script>
</html>`

/**
 * An item's class is its `state`: whatever isn't `open` is grey, struck through and has no copy
 * button. The first item, the newest, is large only while it is open.
 */
const STYLE = `
* { box-sizing: border-box; margin: 0 }
[hidden] { display: none !important }
body { min-height: 100vh; padding: 72px 24px; background: #f6f6f7; color: #18181b;
  font: 14px/1.6 "Inter Variable", Inter, "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", system-ui, sans-serif }
main { max-width: 520px; margin: auto }
header { text-align: center; margin-bottom: 32px }
header svg { width: 48px; height: 48px; padding: 12px; border-radius: 14px; background: #3f63c7;
  fill: none; stroke: #fff; stroke-width: 1.8; stroke-linecap: round; stroke-linejoin: round }
h1 { margin: 14px 0 6px; font-size: 22px; font-weight: 600; line-height: 1.3 }
header p, #empty, #gone { color: #71717a }
#empty, #gone { padding: 40px 24px; border: 1px dashed #d4d4d8; border-radius: 14px; text-align: center }
ul { display: grid; grid-template-columns: minmax(0, 1fr); gap: 12px; padding: 0; list-style: none }
li { padding: 18px 22px; border: 1px solid #e6e6e8; border-radius: 14px; background: #fff }
li.open:first-child { padding: 24px 26px; box-shadow: 0 8px 28px rgb(24 24 27 / 7%) }
.about, .end { display: flex; align-items: center; justify-content: space-between; gap: 12px }
.about strong { flex: none; font-weight: 600 }
.about span { overflow: hidden; text-overflow: ellipsis; white-space: nowrap }
.about span, .end span { color: #71717a; font-size: 13px }
output { display: block; margin: 6px 0; font: 600 24px/1.4 ui-monospace, "JetBrains Mono Variable", Consolas, monospace;
  letter-spacing: .18em; font-variant-numeric: tabular-nums }
li.open:first-child output { font-size: 42px; color: #3f63c7 }
li:not(.open) { background: transparent }
li:not(.open) output { color: #a1a1aa; text-decoration: line-through; text-decoration-thickness: 1px }
li:not(.open) button { display: none }
button { height: 32px; padding: 0 14px; border: 0; border-radius: 8px; background: #3f63c7; color: #fff; font: inherit; font-weight: 500; cursor: pointer }
button:hover { background: #3959b3 }
button:focus-visible { outline: 2px solid #3f63c7; outline-offset: 2px }
`

/**
 * The 600000 ms must stay equal to LIFETIME_MS of the inbox: a code sent 90 seconds ago has 510000
 * ms left, 8.5 minutes, shown as 9. `shown` joins the last reply and the clock's minute, so the
 * list is rebuilt when either changes; doing so at each poll would wipe the button's 已复制. A
 * failure empties it, so that the same reply is drawn again after a recovery. A hidden tab doesn't
 * poll.
 */
const SCRIPT = `
const byId = id => document.getElementById(id)
const STATES = { used: '已使用', expired: '已失效', blocked: '输错次数过多，已失效' }
let shown = ''

function minutesLeft(sentAt) {
  const minutes = Math.ceil((sentAt + 600000 - Date.now()) / 60000)
  return minutes > 0 ? minutes + ' 分钟内有效' : '已失效'
}

function draw(messages) {
  byId('empty').hidden = messages.length > 0
  const items = messages.map(({ to, purpose, code, sentAt, state }) => {
    const item = byId('message').content.firstElementChild.cloneNode(true)
    const button = item.querySelector('button')
    item.className = state
    item.querySelector('strong').textContent = purpose + '验证码'
    item.querySelector('.about span').textContent = to
    item.querySelector('output').textContent = code
    item.querySelector('.end span').textContent = STATES[state] || minutesLeft(sentAt)
    button.onclick = async () => {
      await navigator.clipboard.writeText(code)
      button.textContent = '已复制'
      setTimeout(() => { button.textContent = '复制' }, 1500)
    }
    return item
  })
  byId('messages').replaceChildren(...items)
}

async function look() {
  if (document.hidden) return
  try {
    const text = await (await fetch('?messages')).text()
    const minute = Math.floor(Date.now() / 60000)
    if (text + minute !== shown) draw(JSON.parse(text))
    shown = text + minute
    byId('gone').hidden = true
  } catch {
    byId('messages').replaceChildren()
    byId('empty').hidden = true
    byId('gone').hidden = false
    shown = ''
  }
}

look()
setInterval(look, 1000)
document.addEventListener('visibilitychange', look)
`
