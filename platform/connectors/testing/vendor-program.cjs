// Both vendors' programs, as far as Korvane relies on them. Any other command line is refused.
const { mkdirSync, readFileSync, writeFileSync, appendFileSync } = require('node:fs')
const { homedir } = require('node:os')
const { join } = require('node:path')
const { setTimeout: pause } = require('node:timers/promises')

// A line for each change, so that programs that run at the same time lose none.
const STATE_FILE = join(homedir(), 'vendor-programs.jsonl')
const note = change => appendFileSync(STATE_FILE, `${JSON.stringify(change)}\n`)
/**
 * Read once at the start, so the file must exist by then; VendorStandIns writes an empty change
 * into it first.
 */
const changes = readFileSync(STATE_FILE, 'utf8').split('\n').filter(Boolean)
/**
 * Later lines win over earlier ones. note writes to the file but leaves this object alone, so a
 * login shows in the next run of the program.
 */
const state = Object.assign({}, ...changes.map(line => JSON.parse(line)))

const skillText = name => `---\nname: ${name}\ndescription: How to use ${name}.\n---\n\nRun the program in the shell.\n`
const LARK_FILES = {
  'lark-calendar/SKILL.md': skillText('lark-calendar'),
  'lark-doc/SKILL.md': skillText('lark-doc'),
  'lark-doc/references/search.md': '# 搜索\n',
  ...(state.extraSkillPath && { [state.extraSkillPath]: 'extra' }),
}

/**
 * With textAroundJson the JSON runs over several lines between a coloured notice and a closing
 * word.
 */
function answer(value) {
  if (!state.textAroundJson) return console.log(JSON.stringify(value))
  console.log(`\x1b[33mA newer version is available\x1b[0m\n${JSON.stringify(value, null, 2)}\nDone.`)
}

async function showPage(usual, asJson) {
  const url = state.loginUrl ?? usual
  const line = asJson ? JSON.stringify({ verification_uri_complete: url }) : `请在浏览器中打开 ${url}。`
  // With splitsUrl the line breaks off five characters behind the "://", within the host name, and
  // the rest follows after the pause. Without it cut is 0 and the first write is empty.
  const cut = state.splitsUrl ? line.indexOf('://') + 8 : 0
  process.stdout.write(line.slice(0, cut))
  await pause(50)
  console.log(line.slice(cut))
  // Ends the program before the caller's note, so no login is recorded.
  if (state.refusesLogin) process.exit(1)
}

/**
 * For lark-doc the names are SKILL.md and references; the second is a folder, because no file has
 * exactly that path.
 */
function listFolder(folder) {
  const below = Object.keys(LARK_FILES).filter(path => path.startsWith(`${folder}/`))
  const names = new Set(below.map(path => path.slice(folder.length + 1).split('/')[0]))
  return [...names].map(name => ({ path: `${folder}/${name}`, is_dir: !(`${folder}/${name}` in LARK_FILES) }))
}

const COMMANDS = {
  'dws auth status --format json': () => answer({ authenticated: state.dingtalkSignedIn === true }),
  'dws auth login -y --no-browser': async () => {
    await showPage('https://login.dingtalk.com/oauth2/auth?code=one-time', false)
    note({ dingtalkSignedIn: true })
  },
  'dws skill setup --mode mono --target agents --yes': () => {
    const folder = join(homedir(), '.agents/skills/dws')
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'SKILL.md'), skillText('dws'))
  },
  'lark-cli auth status --json --verify': () =>
    answer(state.feishuSignedIn ? { identity: 'user', verified: true } : { identity: 'bot' }),
  'lark-cli config show': () => process.exit(state.feishuConfigured ? 0 : 2),
  'lark-cli config init --new --lang zh_cn': async () => {
    await showPage('https://open.feishu.cn/page/cli?code=one-time', false)
    note({ feishuConfigured: true })
  },
  'lark-cli auth login --recommend --json': async () => {
    if (!state.feishuConfigured) process.exit(2)
    await showPage('https://accounts.feishu.cn/device?code=one-time', true)
    note({ feishuSignedIn: true })
  },
  'lark-cli skills list --json': () =>
    answer({ skills: ['lark-doc', 'lark-calendar', '../other'].map(name => ({ name })) }),
  'lark-cli skills list PATH --json': path => answer({ entries: listFolder(path) }),
  'lark-cli skills read PATH --json': path => answer({ content: LARK_FILES[path] }),
}

module.exports = program => {
  const args = process.argv.slice(2)
  const command = [program, ...args].join(' ')
  // Noted before the program can hang or crash, so such a run is recorded too.
  note({ command })
  if (state.hangsAt && command.includes(state.hangsAt)) return setInterval(() => {}, 60_000)
  if (state.crashesAt && command.includes(state.crashesAt)) process.exit(70)
  // "lark-cli skills list lark-doc --json" has no entry of its own; with its third argument
  // replaced it finds the one with PATH, and the argument is passed on.
  const run = COMMANDS[command] ?? COMMANDS[command.replace(` ${args[2]} `, ' PATH ')]
  if (run) return run(args[2])
  console.error(`unknown command: ${command}`)
  process.exit(64)
}
