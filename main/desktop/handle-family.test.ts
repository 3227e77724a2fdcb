import { tmpdir } from 'node:os'
import { expect, it } from 'vitest'
import { z } from 'zod'
import { operation, operations, request } from '../../common/ipc/contract'
import { createInMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import { forward, handleFamily, handleOperations } from './handle-family'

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

  handleFamily(notes, forward(notes, new Notes()))
  expect(await shell.page.invoke('notes:read', 'n1')).toBe('Plan')
})

it.each<[string, (note: { name: string }) => unknown, string]>([
  ['a missing argument', ({ name }) => name, '程序出错'],
  ['data in another form', note => z.string().parse(note), '程序出错'],
  ['a silent server', () => fetch('http://127.0.0.1:1'), '无法连接服务'],
  ['a broken address', () => new URL('no address'), '网址无效'],
])('tells a page of %s in words for people', async (_case, read, text) => {
  const shell = createInMemoryShell({ userData: tmpdir() })
  installDesktopShell(shell)
  const faulty = { read: request<[note: { name: string }], unknown>('notes:read') }
  handleFamily(faulty, { read: (_context, note) => read(note) })
  await expect(shell.page.invoke('notes:read')).rejects.toThrow(text)
})

it('tells requests on one channel apart by their type', async () => {
  const shell = createInMemoryShell({ userData: tmpdir() })
  installDesktopShell(shell)
  const counter = operations('counter', { add: operation<number, number>(), reset: operation<undefined, number>() })
  let count = 0
  handleOperations(counter, {
    add: (_context, { data }) => {
      count += data
      return count
    },
    reset: () => {
      count = 0
      return count
    },
  })
  expect(await shell.page.invoke('counter', { type: 'add', data: 3 })).toBe(3)
  expect(await shell.page.invoke('counter', { type: 'reset' })).toBe(0)
  for (const unknown of [{ type: 'toString' }, undefined])
    expect(await shell.page.invoke('counter', unknown)).toBeNull()
})
