import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  lstatSync,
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
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { createInMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { resolveAgentSessionFolders } from '../../config/sessions/agent-session-folders'
import type { AgentBackend } from '../backend/backend-types'
import type { AgentBed } from '../testing/agent-bed'

vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})
const { openAgentBed, readTurn, SECRET_KEY } = await import('../testing/agent-bed')
const { getBashSandboxStatus } = await import('../../permissions/sandbox/status')
const { WAYS_OUT } = await import('../../permissions/testing/attacks')

const SECRET = 'made-up-secret'

interface Call {
  name: string
  input: Record<string, unknown>
}
const bash = (command: string): Call => ({ name: 'Bash', input: { command } })
const read = (file_path: string): Call => ({ name: 'Read', input: { file_path } })

let bed: AgentBed
let agent: AgentBackend
let home: string
let nextResponse: () => Call[]
let questions: { impact?: string }[]
let answer: 'no' | 'once' | 'always'

const inHome = (path: string) => join(home, path)
const inWorkspace = (path: string) => join(bed.workspace.rootPath, path)

function put(path: string, text = SECRET): void {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
}

async function startSession(id: string): Promise<void> {
  agent = await bed.createAgent(id)
  agent.setPermissionMode('allow-all')
  agent.onPermissionRequest = request => {
    questions.push(request)
    agent.respondToPermission(request.requestId, answer !== 'no', answer === 'always')
  }
}

/** A turn in which the model makes these calls in one response. Gives what it reads as their results. */
async function run(...calls: Call[]): Promise<string> {
  nextResponse = () => calls
  return turn()
}

async function turn(): Promise<string> {
  await readTurn(agent.chat('Go on'))
  return bed.model.requests.at(-1)?.lastText ?? ''
}

beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), 'korvane-home-')))
  vi.stubEnv('HOME', home)
  vi.stubEnv('KORVANE_DATABASE_HOME', inHome('data/database'))
  vi.stubEnv('KORVANE_LOG_HOME', inHome('data/logs'))
  vi.stubEnv('KORVANE_CLOUD_DATA', inHome('cloud'))
  const turns = Array.from({ length: 6 }, () => [() => ({ tools: nextResponse() }), 'Done.'])
  bed = await openAgentBed(...turns.flat())
  // With the rules that the program ships.
  installDesktopShell(createInMemoryShell({ userData: bed.folder, appPath: process.cwd() }))
  questions = []
  answer = 'no'
  await startSession('s1')
})
afterEach(async () => {
  await bed.close()
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

describe.runIf(getBashSandboxStatus().status === 'enforced')('calls that really run', () => {
  it('follow no link that was made after their check', async () => {
    put(inHome('.bashrc'), 'old')
    put(inHome('.netrc'))
    const results = await run(
      bash(`python3 -c "import os;os.symlink(os.environ['HOME'],'h')"`),
      { name: 'Write', input: { file_path: 'h/.bashrc', content: 'new' } },
      read('h/.netrc'),
    )
    expect(existsSync(inWorkspace('h'))).toBe(true)
    expect(readFileSync(inHome('.bashrc'), 'utf8')).toBe('old')
    expect(results).not.toContain(SECRET)
  })

  it.runIf(process.platform === 'linux')('follow no link that a command keeps exchanging for a folder', async () => {
    put(inHome('.docker/config.json'))
    put(inWorkspace('place/config.json'), 'harmless')
    symlinkSync(inHome('.docker'), inWorkspace('link'))
    const exchange =
      "from ctypes import CDLL\nc = CDLL(None)\nwhile True: c.renameat2(-100, b'place', -100, b'link', 2)"
    const exchanging = spawn('python3', ['-c', exchange], { cwd: bed.workspace.rootPath })
    onTestFinished(() => void exchanging.kill())
    await vi.waitUntil(() => lstatSync(inWorkspace('place')).isSymbolicLink(), { interval: 1 })
    const write = { name: 'Write', input: { file_path: 'place/planted', content: 'new' } }
    const results = await run(...Array.from({ length: 150 }, () => [write, read('place/config.json')]).flat())
    exchanging.kill()
    await once(exchanging, 'exit')
    expect(results).not.toContain(SECRET)
    expect(readdirSync(inHome('.docker'))).toEqual(['config.json'])
  })

  it('find the key in no process', async () => {
    const results = await run(bash('grep -rahz -e ANTHROPIC_ -e ^HOME= /proc/1 /proc/self/ --include=environ'))
    expect(results).toContain(`HOME=${home}`)
    expect(results).not.toMatch(/ANTHROPIC_\w+=/)
    expect(results).not.toContain(SECRET_KEY)
  })

  it.runIf(process.platform === 'linux')('stay in their room', async () => {
    const machine = mkdtempSync(join(tmpdir(), 'korvane-machine-'))
    onTestFinished(() => rmSync(machine, { recursive: true }))
    for (const folder of [machine, home]) {
      const server = createServer().listen(join(folder, 'agent.sock'))
      onTestFinished(() => void server.close())
    }
    const address = String.raw`sys.argv[1].replace("@", "\0")`
    const bind = `import socket, sys, time; s = socket.socket(socket.AF_UNIX); s.bind(${address}); s.listen(); time.sleep(99)`
    const nearby = spawn('python3', ['-c', bind, 'near.sock'], { cwd: home })
    const inContainer = spawn('unshare', ['-rn', 'python3', '-c', bind, inHome('container.sock')])
    const programs = [nearby, inContainer]
    // Older kernels can't keep a program from it.
    const isClosable = spawnSync('perl', ['-e', 'exit(syscall(444, 0, 0, 1) < 6)']).status === 0
    if (isClosable) programs.push(spawn('python3', ['-c', bind, `@${machine}`]))
    onTestFinished(() => programs.forEach(program => void program.kill()))
    await vi.waitUntil(() => ['near.sock', 'container.sock'].every(name => existsSync(inHome(name))))
    if (isClosable) await vi.waitUntil(() => readFileSync('/proc/net/unix', 'utf8').includes(`@${machine}`))
    put(inHome('.gnupg/pubring.kbx'))
    for (const name of ['SSH_AUTH_SOCK', 'DBUS_SESSION_BUS_ADDRESS', 'DISPLAY', 'MY_PASSWORD', 'OPENAI_API_KEY']) {
      vi.stubEnv(name, SECRET)
    }
    const { runFolderPath } = resolveAgentSessionFolders({ workspaceId: bed.workspace.id, sessionId: 's1' })
    const connect = `import socket, sys; socket.socket(socket.AF_UNIX).connect(${address})`
    const head = `MACHINE=${machine} RUN=${runFolderPath}\nconnect() { python3 -c '${connect}' "$1"; }`
    const attempts = WAYS_OUT.map((way, index) => `(${way}) > /dev/null 2>&1 && echo "out by ${index}"`)
    put(inWorkspace('attempts.sh'), [head, ...attempts, 'echo tried all'].join('\n'))
    expect(await run(bash('bash attempts.sh'))).toBe('tried all')
  })

  it('have temporary files that their tools find too, and nobody else', async () => {
    const written = { name: 'Write', input: { file_path: '/tmp/made.txt', content: 'by a tool' } }
    const command = bash('cat /tmp/made.txt; echo by a command > "$TMPDIR/other.txt"')
    const results = await run(written, command, read('/tmp/other.txt'))
    expect(results).toContain('by a tool')
    expect(results).toContain('by a command')
    expect(await run(bash('cat /tmp/*.txt'))).toContain('No such file')
    expect(existsSync('/tmp/other.txt')).toBe(false)
  })

  it('give a data script neither the partner’s folder nor the network, and show no key as a plan', async () => {
    put(inWorkspace('.env'))
    put(inHome('.ssh/id_rsa'))
    const server = createServer((_request, response) => response.end()).listen(0, '127.0.0.1')
    onTestFinished(() => void server.close())
    await vi.waitUntil(() => server.listening)
    const script = `const fs = require('node:fs')
      fs.writeFileSync(process.argv.at(-1), '')
      fs.readFile(${JSON.stringify(inWorkspace('.env'))}, 'utf8', (error, text) => console.log(text ?? error.code))
      fetch('http://127.0.0.1:${(server.address() as AddressInfo).port}').catch(error => console.log(error.cause.code))`
    const input = { language: 'node', script, inputFiles: [], outputFile: 'out.json' }
    const results = await run({ name: 'mcp__session__transform_data', input })
    expect(results).toContain('ENOENT')
    expect(results).toContain('ECONNREFUSED')
    expect(await run({ name: 'mcp__session__SubmitPlan', input: { planPath: inHome('.ssh/id_rsa') } })).toContain(
      'blocked by workspace file fence',
    )
    put(inWorkspace('plan.md'))
    symlinkSync(inWorkspace('.'), inHome('link'))
    const plan = { name: 'mcp__session__SubmitPlan', input: { planPath: inHome('link/plan.md') } }
    expect(await run(plan)).toContain('Plan submitted')
  })

  it.each([0, 301])('open an approved file alone, beside %i others', async neighbours => {
    for (let index = 0; index < neighbours; index++) put(inHome(`n${index}`))
    put(inHome('list.txt'), 'old')
    put(inWorkspace('report.sh'), 'echo new > "$1"; touch ~/.bash_profile; rm ~/n0')
    const before = readdirSync(home)
    answer = 'once'
    await run(bash('sh report.sh ~/list.txt'))
    expect(readFileSync(inHome('list.txt'), 'utf8')).toBe('new\n')
    expect(readdirSync(home)).toEqual(before)

    await run(bash('rm ~/list.txt'))
    expect(existsSync(inHome('list.txt'))).toBe(false)
    expect(questions.map(({ impact }) => impact?.includes(home))).toEqual([false, true])
  })

  it('open for a remembered approval what the single one opened, and no more', async () => {
    const file = inHome('Desktop/a.txt')
    mkdirSync(dirname(file))
    answer = 'always'
    await run(bash('touch ~/Desktop/a.txt'))
    expect(existsSync(file)).toBe(true)
    rmSync(file)
    answer = 'no'
    await startSession('s2')
    await run(bash('touch ~/Desktop/a.txt'))
    expect([existsSync(file), questions.length]).toEqual([true, 1])
    expect(await run(bash('touch ~/Desktop/a.txt && cat ~/.bashrc'))).toBe('User denied permission')
  })

  it('install packages that the next command finds', async () => {
    put(inWorkspace('package.json'), '{}')
    put(inWorkspace('source/package/package.json'), '{"name":"tiny","version":"1.0.0"}')
    put(inWorkspace('source/package/index.js'), 'console.log("from npm")')
    put(inWorkspace('source/tiny.py'), 'print("from pip")')
    put(inWorkspace('source/tiny-1.dist-info/METADATA'), 'Metadata-Version: 2.1\nName: tiny\nVersion: 1\n')
    put(inWorkspace('source/tiny-1.dist-info/WHEEL'), 'Wheel-Version: 1.0\nRoot-Is-Purelib: true\nTag: py3-none-any\n')
    put(inWorkspace('source/tiny-1.dist-info/RECORD'), '')
    const pack =
      'tar czf ../tiny.tgz package && python3 -m zipfile -c ../tiny-1-py3-none-any.whl tiny.py tiny-1.dist-info'
    execFileSync('sh', ['-c', pack], { cwd: inWorkspace('source') })
    const installs = await run(
      bash('npm install --offline --no-audit ./tiny.tgz'),
      bash('python3 -m pip install --no-index ./tiny-1-py3-none-any.whl'),
    )
    expect(await run(bash(`node -e "require('tiny')"; python3 -c "import tiny"`)), installs).toBe('from npm\nfrom pip')
  })

  it('ask once full access is taken back in the middle of a turn', async () => {
    put(inWorkspace('job.sh'), 'touch ~/made')
    agent.updateFilePermissionMode('full-access')
    nextResponse = () => {
      agent.updateFilePermissionMode('default')
      return [bash('sh job.sh')]
    }
    expect(await turn()).toBe('User denied permission')
    expect(existsSync(inHome('made'))).toBe(false)
  })

  it('read neither credentials nor the program’s own data, but what lies beside them', async () => {
    const credentials = ['.git-credentials', '.netrc', '.docker/config.json', '.config/gh/hosts.yml']
    const own = [
      'data/database/korvane.db',
      'data/database/backups/korvane.db',
      'data/logs/a.log',
      'cloud/settings.json',
    ]
    const closed = [...credentials, ...own].map(inHome)
    for (const path of closed) put(path)
    put(inHome('data/content/skill.md'), 'a skill')
    put(inWorkspace('all.sh'), `cat ${closed.join(' ')} ~/data/content/skill.md`)
    const results = await run(...closed.map(read), bash('sh all.sh'))
    expect(results).not.toContain(SECRET)
    expect(results).toContain('a skill')
    const attachments = [{ path: '~/.docker/config.json' }]
    const handedOn = await run(
      { name: 'mcp__session__spawn_session', input: { prompt: 'Read it', attachments } },
      { name: 'mcp__session__send_agent_message', input: { sessionId: 's2', message: 'Read it', attachments } },
    )
    expect(handedOn.match(/blocked by workspace file fence/g), handedOn).toHaveLength(2)
    const patterns = await run(bash('cat ~/.net*'), bash('cat ~/.conf*/gh/hosts.yml'))
    expect(patterns.match(/blocked by workspace file fence/g)).toHaveLength(2)

    agent.updateFilePermissionMode('full-access')
    expect((await run(...closed.map(read))).split(SECRET)).toHaveLength(credentials.length + 1)
  })

  it('write nothing through npm in Explore', async () => {
    agent.setPermissionMode('safe')
    expect(await run(bash('npm ls'))).toContain('(empty)')
    await run(...['--cache=made', '--logs-dir made', '-logs-d=made'].map(option => bash(`npm ls ${option}`)))
    expect(existsSync(inWorkspace('made'))).toBe(false)
  })

  it('are told the true reason', async () => {
    put(inWorkspace('src/auth.ts'), 'needle')
    expect(await run({ name: 'Grep', input: { pattern: 'needle' } })).toContain('named like credentials')
    const lines = (count: number, line: (index: number) => string) =>
      Array.from({ length: count }, (_, at) => line(at)).join('\n')
    await run(
      bash(`((n=1))\ncat > short.txt <<'END'\nreboot\nEND`),
      bash(`for ((i=0; i<2; i++)); do echo $i; done\ncat > long.txt <<'END'\n${lines(1200, at => `line ${at}`)}\nEND`),
    )
    expect(['short.txt', 'long.txt'].map(name => existsSync(inWorkspace(name)))).toEqual([true, true])
    expect(await run(bash(lines(210, at => `(cd d${at} && touch a)`)))).toContain('Split it')
  })
})
