/*
 * Pins down which addresses openWebAddress passes on to the system, with an in-memory shell that
 * records them. A refused address and a browser that fails both come back as false, not as an
 * exception.
 */
import { beforeEach, expect, it } from 'vitest'
import { createInMemoryShell, type InMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import { openWebAddress } from './system-actions'

let shell: InMemoryShell
// Each test gets its own shell, so that recorded addresses and a replaced openExternal don't carry
// over.
beforeEach(() => {
  shell = createInMemoryShell({ userData: '/unused' })
  installDesktopShell(shell)
})

it('opens web addresses and nothing else', async () => {
  const refused = [
    'file:///etc/passwd',
    'javascript:alert(1)',
    'mailto:a@b.c',
    'C:\\x.exe',
    '/bin/sh',
    'example.com',
    '',
  ]
  for (const address of refused) expect(await openWebAddress(address)).toBe(false)
  expect(await openWebAddress('https://example.com/a?b')).toBe(true)
  expect(await openWebAddress('HTTP://example.com')).toBe(true)
  // Refused addresses never reached the shell, and accepted ones arrive unchanged, capitals
  // included.
  expect(shell.system.openedAddresses).toEqual(['https://example.com/a?b', 'HTTP://example.com'])
})

it('tells that there is no browser instead of failing', async () => {
  shell.system.openExternal = async () => {
    throw new Error('no browser')
  }
  expect(await openWebAddress('https://example.com')).toBe(false)
})
