/*
 * Sends requests from an in-memory page through a registered family to a Notes service and back,
 * then registers the family again with a new Notes to see which instance answers.
 */
import { tmpdir } from 'node:os'
import { expect, it } from 'vitest'
import { request } from '../../common/ipc/contract'
import { createInMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import { forward, handleFamily } from './handle-family'

const notes = {
  read: request<[id: string], string>('notes:read'),
  rename: request<[id: string, name: string], void>('notes:rename'),
}

class Notes {
  private readonly names = new Map([['n1', 'Plan']])

  read(id: string): string {
    const name = this.names.get(id)
    if (!name) throw new Error(`No note ${id}`)
    return name
  }

  async rename(id: string, name: string): Promise<void> {
    this.names.set(id, name)
  }
}

it('lets a page reach a service, the one registered last', async () => {
  const shell = createInMemoryShell({ userData: tmpdir() })
  installDesktopShell(shell)
  handleFamily(notes, forward(notes, new Notes()))
  await shell.page.invoke('notes:rename', 'n1', 'Journey')
  expect(await shell.page.invoke('notes:read', 'n1')).toBe('Journey')
  await expect(shell.page.invoke('notes:read', 'n2')).rejects.toThrow('No note n2')

  // The fresh instance still holds 'Plan' under n1, while the first one now holds 'Journey'.
  // Reading 'Plan' therefore proves that the second registration has taken over the channels.
  handleFamily(notes, forward(notes, new Notes()))
  expect(await shell.page.invoke('notes:read', 'n1')).toBe('Plan')
})
