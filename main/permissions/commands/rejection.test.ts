import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { compileRules } from '../../config/permission-rules/compile-rules'
import { loadPermissionsFile } from '../../config/permission-rules/rule-sets'
import { type MergedPermissionsConfig, SAFE_MODE_CONFIG } from '../../config/permission-rules/safe-mode-config'
import { type JudgedCommand, judgedCommands } from '../testing/attacks'
import { getBashRejectionReason } from './rejection'
import { formatBashRejectionMessage, getPathHint } from './rejection-text'

const root = mkdtempSync(join(tmpdir(), 'rejection-'))
const plans = join(root, 'plans')
mkdirSync(plans)
afterAll(() => rmSync(root, { recursive: true }))

let config: MergedPermissionsConfig
beforeAll(() => {
  const rules = loadPermissionsFile(join(import.meta.dirname, '../../../resources/permissions/default.json'), 'default')
  if (!rules) throw new Error('The default rules are missing')
  config = { ...SAFE_MODE_CONFIG, ...compileRules(rules, { type: 'defaults' }) }
})

describe('in Explore', () => {
  const rows = judgedCommands({ plans, userData: join(root, 'user'), securityHome: join(root, 'user/security') })
  it.each(rows.filter(row => row.permissionMode === 'safe'))('$expected: $command', (row: JudgedCommand) => {
    const reason = getBashRejectionReason(row.command, config, { folders: [plans] })
    expect(reason === null ? 'runs' : 'refused', JSON.stringify(reason)).toBe(row.expected)
  })
})
