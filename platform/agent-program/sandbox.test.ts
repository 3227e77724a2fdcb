/*
 * Runs real shell commands under the sandbox tool of this machine and judges them by what they
 * print and by what they leave on disk. Each test gets a fresh tree of small files, and one set of
 * filesystem limits refers to that tree. Limits and optional proxy go through `runShell`, which
 * needs the probe made at load to have found a working backend. The remaining tests start no
 * sandbox: they compare mount lists, Seatbelt rules and yes-or-no decisions as plain values.
 */
import { execFile } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { ApprovedWrite } from '../agent-sdk/types'
import { probeSandbox, sandboxCommand, sandboxMounts, wantsSandbox } from './sandbox'
import { DomainProxy, isAllowedDomain } from './sandbox-network'

/**
 * Settled before the tests are registered. The Linux suite is skipped by platform alone, so on a
 * Linux machine without a working sandbox its commands throw with this value instead of passing
 * unseen.
 */
const availability = await probeSandbox(process.env)

/**
 * Set anew before each test, so `at` works only inside hooks and tests. Tables of cases therefore
 * hold relative paths.
 */
let root: string
const at = (path: string) => join(root, path)

beforeEach(() => {
  // The mounts carry real paths. Where the temporary folder is itself a link, as on macOS,
  // expected paths would not match without this.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'korvane-sandbox-')))
  for (const file of [
    'work/a',
    'home/secret/key',
    'home/netrc',
    'run/other/b',
    'run/session/c',
    'run/session/input/d',
  ]) {
    mkdirSync(dirname(at(file)), { recursive: true })
    writeFileSync(at(file), 'old text')
  }
  // The limits name only the link, yet `home/secret` must be hidden under both names.
  symlinkSync(at('home/secret'), at('linked'))
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

/**
 * Nested on purpose: `run` is hidden, `run/session` comes back writable inside it, and
 * `run/session/input` ends read-only inside that. `missing` doesn't exist and must be skipped
 * without an error.
 */
const filesystem = () => ({
  allowWrite: [at('work'), at('run/session'), at('missing')],
  denyRead: [at('linked'), at('home/netrc'), at('run')],
  allowRead: [at('run/session'), at('run/session/input')],
  denyWrite: [at('run/session/input'), at('run/other'), at('home')],
})

function runShell(
  script: string,
  {
    env = process.env,
    network,
    ...more
  }: { env?: NodeJS.ProcessEnv; network?: DomainProxy; approvedWrites?: ApprovedWrite[] } = {},
): Promise<string> {
  if (availability.state !== 'ready') throw new Error(`No sandbox: ${JSON.stringify(availability)}`)
  const inner = { command: '/bin/sh', args: ['-c', script], cwd: at('work') }
  const limits = { filesystem: filesystem(), network: network?.network, ...more }
  // The proxy wraps the command first, so its relay runs inside the closed network together with
  // the shell.
  const { command, args } = sandboxCommand(network ? network.connect(inner) : inner, limits, availability.backend)
  // A failing exit code is ignored, since refused writes are expected. Standard output comes
  // first, then the errors, and tests search both.
  return new Promise(resolve => execFile(command, args, { env }, (_error, output, errors) => resolve(output + errors)))
}

describe.runIf(process.platform === 'linux')('the sandbox', () => {
  it.each([
    ['work/a', 'writes'],
    ['run/session/c', 'writes'],
    ['run/session/input/d', 'reads'],
    ['home/secret/key', 'nothing'],
    ['linked/key', 'nothing'],
    ['home/netrc', 'nothing'],
    ['run/other/b', 'nothing'],
  ])('%s: %s', async (file, access) => {
    const output = await runShell(`cat ${at(file)}; echo changed > ${at(file)}`)
    expect(output.includes('old text')).toBe(access !== 'nothing')
    // Read from outside the sandbox, so a write that only seemed to work inside would show up
    // here.
    expect(readFileSync(at(file), 'utf8')).toBe(access === 'writes' ? 'changed\n' : 'old text')
  })

  it('writes nowhere else, loses nothing silently, and cannot be undone from inside', async () => {
    const output = await runShell(
      `pwd; touch ${at('new')}; touch ${at('run/lost')}; mount -o remount,rw,bind / ; umount -l ${at('run')};
       ls ${at('run')}; ls /proc | grep -c '^[0-9]'; echo x | tee /dev/null`,
    )
    expect(output.split('\n')[0]).toBe(at('work'))
    expect(existsSync(at('new'))).toBe(false)
    // A hidden folder is an empty memory file system. Unless it is made read-only at the end, this
    // `touch` would succeed and the file would vanish with the sandbox.
    expect(output).toMatch(/run\/lost'?: Read-only file system/)
    expect(output).toContain('\nsession\n')
    expect(output).not.toContain('other')
    // The first line of digits alone is the count from `grep`. With its own process namespace the
    // command sees just a handful of processes.
    expect(Number(/^\d+$/m.exec(output)?.[0])).toBeLessThan(10)
  })

  it('lets an approved command make, change, replace and remove what it names, and nothing beside', async () => {
    for (const file of ['desk/old', 'desk/gone', 'desk/other', 'desk/folder/x']) {
      mkdirSync(dirname(at(file)), { recursive: true })
      writeFileSync(at(file), 'old text')
    }
    // The last entry approves a file in a hidden folder. Hiding is mounted after approvals, so the
    // key must stay unreadable.
    const approvedWrites = [
      ...['old', 'gone', 'new', 'deep/er/new'].map(name => ({ path: at(`desk/${name}`), folder: at('desk') })),
      { path: at('home/secret/key') },
    ]
    const output = await runShell(
      `cd ${at('desk')}; echo new > temp; mv temp old; rm gone; touch new; mkdir -p deep/er; touch deep/er/new;
       echo x > other; rm -r folder; cat ../home/secret/key; echo x > /dev/null`,
      { approvedWrites },
    )
    expect(readdirSync(at('desk')).sort()).toEqual(['deep', 'folder', 'new', 'old', 'other'])
    expect(readFileSync(at('desk/old'), 'utf8')).toBe('new\n')
    expect(readFileSync(at('desk/other'), 'utf8')).toBe('old text')
    expect(existsSync(at('desk/folder/x'))).toBe(true)
    expect(output).not.toContain('old text')
  })

  it('moves files into a new folder beside them', async () => {
    mkdirSync(at('photos'))
    writeFileSync(at('photos/a.png'), '')
    // `sorted` doesn't exist when the sandbox starts; the shell makes it and then moves a file
    // across.
    const approvedWrites = [{ path: at('photos/sorted'), folder: at('photos') }, { path: at('photos') }]
    await runShell(`cd ${at('photos')}; mkdir sorted && mv *.png sorted/`, { approvedWrites })
    expect(readdirSync(at('photos/sorted'))).toEqual(['a.png'])
  })

  it('closes the network but for the allowed domains', async () => {
    const server = createServer((request, answer) => answer.end(`hello ${request.headers.host}`))
    await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
    const { port } = server.address() as { port: number }
    // The empty environment keeps proxy settings of the developer's machine from changing the
    // route.
    const proxy = await DomainProxy.start(['localhost'], {})
    try {
      const get = (host: string) => `const proxy = new URL(process.env.HTTP_PROXY);
        require('node:http').get({ host: proxy.hostname, port: proxy.port, path: 'http://${host}:${port}/' },
          answer => answer.pipe(process.stdout))`
      // The code sits in double quotes for the shell, so it may contain single quotes only.
      const script = (code: string) => `'${process.execPath}' -e "${code}"`
      // The client addressed the relay, but the proxy sets the host header from the checked URL,
      // hence `localhost` and the server's port.
      expect(await runShell(script(get('localhost')), { network: proxy })).toBe(`hello localhost:${port}`)
      expect(await runShell(script(get('127.0.0.1')), { network: proxy })).toContain('blocks 127.0.0.1')
      // Loopback in the closed network is its own, so nobody listens at the server's port there.
      const direct = `require('node:http').get('http://127.0.0.1:${port}/')`
      expect(await runShell(script(direct), { network: proxy })).toContain('ECONNREFUSED')
    } finally {
      proxy.close()
      server.close()
    }
  })
})

it('a folder around a hidden one does not bring it back', () => {
  // `home` isn't hidden itself, so `allowRead` adds nothing. `denyWrite` mounts it read-only over
  // `home/secret`, whose hiding must then be repeated as the last mount.
  const mounts = sandboxMounts({
    filesystem: { allowWrite: ['/'], denyRead: [at('home/secret')], allowRead: [at('home')], denyWrite: [at('home')] },
  })
  expect(mounts.findLast(mount => mount.path === at('home/secret'))?.access).toBe('hidden')
  expect(mounts.at(-1)).toEqual({ path: at('home/secret'), access: 'hidden' })
})

it.runIf(process.platform === 'linux')('an approved folder does not bring back the machine’s temporary files', () => {
  const standIns = ['tmp', 'var-tmp'].map(name => at(`room/${name}`))
  for (const folder of standIns) mkdirSync(folder, { recursive: true })
  const mounts = sandboxMounts({
    filesystem: { allowWrite: [], denyRead: [], allowRead: [], denyWrite: [] },
    approvedWrites: [{ path: '/new', folder: '/' }],
    room: { folder: at('room'), keeps: [] },
  })
  // Later mounts cover earlier ones, so the last entry for a path tells what a command finds
  // there.
  const last = (path: string) => mounts.findLast(mount => mount.path === path)
  expect([last('/tmp')?.source, last('/var/tmp')?.source, last('/run')?.access]).toEqual([...standIns, 'hidden'])
})

it('writes the same limits as a Seatbelt profile', () => {
  const { command, args } = sandboxCommand(
    { command: '/bin/bash', args: ['-c', 'ls'] },
    { filesystem: filesystem(), network: { port: 8123 } },
    { kind: 'seatbelt', program: '/usr/bin/sandbox-exec' },
  )
  expect([command, args[0], ...args.slice(2)]).toEqual(['/usr/bin/sandbox-exec', '-p', '/bin/bash', '-c', 'ls'])
  const rules = args[1]?.split('\n') ?? []
  // Seatbelt lets the last matching rule decide, so the tests compare positions, not mere
  // presence.
  const place = (rule: string) => rules.findLastIndex(line => line.includes(rule))
  expect(place(`(deny file-write* (subpath "/"))`)).toBeGreaterThan(0)
  expect(place(`(deny file-read* file-write* (subpath "${at('run')}"))`)).toBeLessThan(
    place(`(allow file-write* (subpath "${at('run/session')}"))`),
  )
  // The port must be allowed after the general denial, or the denial would win.
  expect(rules.slice(-2)).toEqual(['(deny network*)', '(allow network-outbound (remote ip "localhost:8123"))'])
})

it.each([
  [{ sandbox: undefined }, false, false],
  [{ sandbox: { enabled: true, allowUnsandboxedCommands: false } }, true, true],
  [{ sandbox: { enabled: true, allowUnsandboxedCommands: true } }, true, false],
  [{ sandbox: { enabled: false, allowUnsandboxedCommands: true } }, false, false],
  [{ managedSettings: { sandbox: { enabled: true } } }, true, true],
])('%j: sandboxed %s, against the wish of the model %s', (options, usually, unwanted) => {
  // The other settings don't matter here.
  const settings = options as Parameters<typeof wantsSandbox>[0]
  expect(wantsSandbox(settings, {})).toBe(usually)
  // The model's wish counts only when the user's settings permit it, and managed settings override
  // it.
  expect(wantsSandbox(settings, { dangerouslyDisableSandbox: true })).toBe(unwanted)
})

// `*.inner.org` is compared as the ending `.inner.org`, dot included, which rules out both
// `inner.org` and `evilinner.org`. Case and one trailing dot of the host don't matter.
it.each([
  ['example.com', true],
  ['EXAMPLE.com.', true],
  ['www.example.com', false],
  ['api.inner.org', true],
  ['inner.org', false],
  ['evilinner.org', false],
])('domain %s: %s', (host, allowed) => expect(isAllowedDomain(host, ['example.com', '*.inner.org'])).toBe(allowed))
