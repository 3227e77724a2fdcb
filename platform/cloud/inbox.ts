import { randomBytes, randomInt } from 'node:crypto'
import { Refusal } from './refusal'
import { TryLimit } from './try-limit'

const LIFETIME_MS = 10 * 60_000
const MOST_WRONG_TRIES = 5
/** Whoever guesses gets no new code for each handful of tries. */
const RESEND_AFTER_MS = 30_000
const MOST_MESSAGES = 30
/** Asking for a code needs no login, and must not let anybody bury the screen in browser windows. */
const MOST_OPENINGS = 5
/** The page asks for news every second or two while somebody has it open. */
const WATCHED_WITHIN_MS = 5_000

export interface InboxMessage {
  /** Phone number or e-mail address. */
  to: string
  purpose: '登录' | '注册'
  code: string
  sentAt: number
  state: 'open' | 'used' | 'expired' | 'blocked'
}

interface SentMessage extends Omit<InboxMessage, 'state'> {
  isUsed: boolean
  wrongTries: number
}

/**
 * Nothing leaves this machine: verification codes appear on a page that only whoever started the cloud knows.
 * They are kept in memory and end with the process.
 */
export class Inbox {
  readonly secret = randomBytes(18).toString('base64url')
  /** What the page shows. */
  private readonly messages: SentMessage[] = []
  /** The code that counts for each address, oldest first. It holds the limits, so only time ends an entry. */
  private readonly latest = new Map<string, SentMessage>()
  private readonly openings = new TryLimit(MOST_OPENINGS, LIFETIME_MS)
  private readAt = 0

  private ticket = ''

  /** `openPage` shows the page to the user who waits for a code, by an address with a ticket. */
  constructor(private readonly openPage: (ticket: string) => void) {}

  /**
   * Other users of this computer can read the browser's command line, so that the page's own address must not stand
   * there. Each ticket leads to it once.
   */
  takeTicket(ticket: string): boolean {
    if (!this.ticket || ticket !== this.ticket) return false
    this.ticket = ''
    return true
  }

  send(to: string, purpose: InboxMessage['purpose']): void {
    this.forgetExpired()
    const last = this.latest.get(to)
    if (last && !last.isUsed && Date.now() - last.sentAt < RESEND_AFTER_MS) {
      throw new Refusal('验证码刚刚发送过，请查看收件页面，或半分钟后再试。')
    }
    const code = String(randomInt(1_000_000)).padStart(6, '0')
    const message = { to, purpose, code, sentAt: Date.now(), isUsed: false, wrongTries: 0 }
    this.latest.delete(to)
    this.latest.set(to, message)
    this.messages.unshift(message)
    this.messages.splice(MOST_MESSAGES)
    if (Date.now() - this.readAt <= WATCHED_WITHIN_MS || !this.openings.take()) return
    this.ticket = randomBytes(18).toString('base64url')
    this.openPage(this.ticket)
  }

  /** Each code serves once. Only the last one of an address counts. */
  redeem(to: string, code: string): void {
    const message = this.latest.get(to)
    if (!message || stateOf(message) !== 'open') throw new Refusal('验证码已失效，请重新获取。')
    if (message.code !== code) {
      message.wrongTries++
      throw new Refusal('验证码不正确，请检查后再试。')
    }
    message.isUsed = true
  }

  /** For the page, the newest first. */
  read(): InboxMessage[] {
    this.readAt = Date.now()
    return this.messages.map(message => {
      const { to, purpose, code, sentAt } = message
      const state = message === this.latest.get(to) || message.isUsed ? stateOf(message) : 'expired'
      return { to, purpose, code, sentAt, state }
    })
  }

  private forgetExpired(): void {
    for (const [to, { sentAt }] of this.latest) {
      if (Date.now() - sentAt <= LIFETIME_MS) break
      this.latest.delete(to)
    }
  }
}

function stateOf({ isUsed, wrongTries, sentAt }: SentMessage): InboxMessage['state'] {
  if (isUsed) return 'used'
  if (wrongTries >= MOST_WRONG_TRIES) return 'blocked'
  return Date.now() - sentAt > LIFETIME_MS ? 'expired' : 'open'
}
