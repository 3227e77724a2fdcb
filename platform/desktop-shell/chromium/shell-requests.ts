import { z } from 'zod'
import { SHELL_CHANNELS } from '../page-messages'
import type { ShellPage, ShellSystem } from '../types'
import type { ChromiumPage } from './page'

type ShellChannel = (typeof SHELL_CHANNELS)[keyof typeof SHELL_CHANNELS]

const WebAddress = z.url({ protocol: /^https?$/ })

/** What a page asks of the shell itself, not of the program. */
export async function answerShellRequest(
  channel: ShellChannel,
  [first, second]: readonly unknown[],
  asking: ShellPage,
  system: ShellSystem,
): Promise<unknown> {
  // Only our own windows reach these channels, so the page is one of Chromium's.
  const page = asking as ChromiumPage
  switch (channel) {
    case SHELL_CHANNELS.openExternal:
      if (WebAddress.safeParse(first).success) await system.openExternal(String(first))
      return undefined
    case SHELL_CHANNELS.windowRequested:
      return page.requestWindow(z.string().parse(first))
    case SHELL_CHANNELS.filePaths:
      return page.filePaths(z.int().parse(first), z.int().parse(second))
    default:
      return channel satisfies never
  }
}
