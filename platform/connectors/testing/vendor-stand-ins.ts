import { appendFileSync, copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

export interface VendorState {
  dingtalkSignedIn?: boolean
  feishuConfigured?: boolean
  feishuSignedIn?: boolean
  /** Commands with these words never end. */
  hangsAt?: string
  /** Commands with these words fail without output. */
  crashesAt?: string
  splitsUrl?: boolean
  textAroundJson?: boolean
  /** In place of the vendor's page. */
  loginUrl?: string
  /** The login fails after it has printed its page. */
  refusesLogin?: boolean
  /** A further file of the Lark skills. */
  extraSkillPath?: string
}

const NODE_SCRIPT = '#!/usr/bin/env node\n'

/** As in the real package, the script only starts the program that the installer brings, and lends it its pipes. */
const LARK_FILES = {
  'scripts/run.js': `${NODE_SCRIPT}const program = require('node:path').join(__dirname, '../bin/lark-cli')
const run = require('node:child_process').spawnSync(process.execPath, [program, ...process.argv.slice(2)], { stdio: 'inherit' })
process.exit(run.status ?? 1)
`,
  'scripts/install.js': `const { mkdirSync, writeFileSync } = require('node:fs')
const bin = require('node:path').join(__dirname, '../bin')
mkdirSync(bin, { recursive: true })
for (const name of ['lark-cli', 'lark-cli.exe']) writeFileSync(bin + '/' + name, "require('../program.cjs')('lark-cli')")
`,
}

/** Packages in the place of the vendors' two. Their state is one file in the home folder that they are run with. */
export class VendorStandIns {
  readonly dingtalkPackage: string
  readonly feishuPackage: string
  private readonly stateFile: string

  constructor(folder: string, home: string) {
    this.dingtalkPackage = writePackage(
      folder,
      'dingtalk-workspace-cli',
      { dws: 'bin/dws.js' },
      {
        'bin/dws.js': `${NODE_SCRIPT}require('../program.cjs')('dws')\n`,
      },
    )
    this.feishuPackage = writePackage(folder, '@larksuite/cli', { 'lark-cli': 'scripts/run.js' }, LARK_FILES)
    mkdirSync(home, { recursive: true })
    this.stateFile = join(home, 'vendor-programs.jsonl')
    this.set({})
  }

  /** With these, Korvane installs the stand-ins and npm asks no registry. */
  get settings(): Record<string, string> {
    return {
      KORVANE_DINGTALK_CLI_PACKAGE: this.dingtalkPackage,
      KORVANE_FEISHU_CLI_PACKAGE: this.feishuPackage,
      npm_config_offline: 'true',
      // Copied like a package from a registry, not linked.
      npm_config_install_links: 'true',
    }
  }

  /** The command lines that were run, oldest first. */
  get commands(): string[] {
    const changes = readFileSync(this.stateFile, 'utf8').split('\n').filter(Boolean)
    return changes.flatMap(line => JSON.parse(line).command ?? [])
  }

  set(change: VendorState): void {
    appendFileSync(this.stateFile, `${JSON.stringify(change)}\n`)
  }
}

function writePackage(parent: string, name: string, bin: object, files: Record<string, string>): string {
  const folder = join(parent, name)
  const manifest = JSON.stringify({ name, version: '1.0.0', bin })
  for (const [path, text] of Object.entries({ ...files, 'package.json': manifest })) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text, { mode: 0o755 })
  }
  copyFileSync(join(import.meta.dirname, 'vendor-program.cjs'), join(folder, 'program.cjs'))
  return folder
}
