/*
 * Drives `ShellLink` over a fake socket to check the hello that opens each connection: it names
 * requests sent earlier and still unanswered, but not those queued while disconnected.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { decode } from '../wire'
import { ShellLink } from './shell-link'

/** A connection that is opened and broken by the test. */
class TestSocket {
  static readonly OPEN = 1
  static last: TestSocket
  readonly sent: unknown[] = []
  readyState = 0
  onopen = () => {}
  onclose = () => {}

  constructor() {
    // The link makes its own sockets, so the test reaches the newest one here.
    TestSocket.last = this
  }

  send(message: string) {
    this.sent.push(decode(message))
  }

  open() {
    this.readyState = TestSocket.OPEN
    this.onopen()
    return this.sent
  }
}

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

it('says which requests wait for an answer, and not those that it sends only now', () => {
  vi.useFakeTimers()
  vi.stubGlobal('location', { host: 'page' })
  vi.stubGlobal('WebSocket', TestSocket)
  const link = new ShellLink()
  link.connect('key')
  void link.ask('early')
  expect(TestSocket.last.open()).toMatchObject([{ type: 'hello', waiting: [] }, { channel: 'early' }])

  TestSocket.last.onclose()
  // 'early' went out as request 1 without an answer; 'late' is queued until the timer reconnects.
  void link.ask('late')
  vi.runAllTimers()
  expect(TestSocket.last.open()).toMatchObject([{ type: 'hello', waiting: [1] }, { channel: 'late' }])
})
