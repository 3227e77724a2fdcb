import { tmpdir } from 'node:os'
import { expect, it, vi } from 'vitest'
import { createInMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import type { SessionServiceClasses } from './create-session-services'
import { EmbeddedServer } from './embedded-server'
import { MessageClock } from './registry/message-clock'
import type { SessionServices } from './session-services'

it('is there when its sessions are, and passes each operation on to its service', async () => {
  installDesktopShell(createInMemoryShell({ userData: tmpdir() }))
  const steps: string[] = []
  const classes = {
    publisher: class {
      setEventSink = (sink: unknown) => steps.push(`sink ${typeof sink}`)
    },
    startUp: class {
      constructor(private readonly services: SessionServices) {}
      async initialize() {
        steps.push(`start at ${this.services.clock.monotonic() > 0}`)
      }
    },
    clock: MessageClock,
    unread: class {
      isSessionBeingViewed = vi.fn((...ids: string[]) => ids.join() === 's,w')
    },
  }
  // The test reaches only these.
  const { sessionManager } = await EmbeddedServer.create(classes as unknown as SessionServiceClasses)
  expect(steps).toEqual(['sink function', 'start at true'])
  expect(sessionManager.isSessionBeingViewed('s', 'w')).toBe(true)
})
