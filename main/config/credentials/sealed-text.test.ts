import { expect, it } from 'vitest'
import { getStableMachineId, type MachineFacts } from './machine-id'
import { openText, sealText } from './sealed-text'

it('opens what it sealed, refuses what was changed, and takes plain text as it is', () => {
  const secret = '{"token":"höchst geheim"}'
  const sealed = sealText(secret)
  expect(sealed).not.toContain('token')
  expect(sealText(secret)).not.toBe(sealed)
  expect(openText(sealed)).toBe(secret)
  expect(openText(secret)).toBe(secret)

  const changed = sealed.slice(0, -8) + (sealed.endsWith('AAAAAAA=') ? 'BBBBBBB=' : 'AAAAAAA=')
  for (const damaged of [changed, sealed.slice(0, 40)]) {
    expect(() => openText(damaged)).toThrow('The sealed text is damaged or was sealed on another machine')
  }
})

const fallback = /^.+:.+$/

it.each<{ system: string; facts: Partial<MachineFacts>; id: string | RegExp }>([
  {
    system: 'macOS',
    facts: { platform: 'darwin', run: () => '    "IOPlatformUUID" = "1A2B-3C"\n' },
    id: '1A2B-3C',
  },
  {
    system: 'Windows',
    facts: { platform: 'win32', run: () => '\r\n    MachineGuid    REG_SZ    ab-12\r\n' },
    id: 'ab-12',
  },
  {
    system: 'Linux',
    facts: { readFile: path => (path === '/etc/machine-id' ? 'f00d\n' : undefined) },
    id: 'f00d',
  },
  { system: 'Linux with an empty id file', facts: { readFile: () => '\n' }, id: fallback },
  { system: 'macOS without the tool', facts: { platform: 'darwin' }, id: fallback },
])('reads the machine id of $system', ({ facts, id }) => {
  const run = () => {
    throw new Error('no such command')
  }
  const machineId = getStableMachineId({ platform: 'linux', run, readFile: () => undefined, ...facts })
  expect(machineId).toMatch(id)
})
