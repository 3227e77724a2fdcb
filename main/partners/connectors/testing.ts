/*
 * Builds a connector service for one test in a fresh temporary folder, with an in-memory skill
 * list and with recorders in place of the browser and the package installer. Options from the
 * caller replace these defaults. The returned arrays and the `skills` object are the ones the
 * service works on, so a test can read and change them; it must call `remove` at the end.
 */
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { VendorStandIns } from '../../../platform/connectors/testing/vendor-stand-ins'
import { getManagedExecutionEnvironmentPaths } from '../../environments/managed-environments'
import { type CliConnectorOptions, CliConnectorService } from './cli-connector-service'

/** The service over the vendors' stand-ins, which it "installs" by copying. All partners share one list of skills. */
export function openConnectors(options: Partial<CliConnectorOptions> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'korvane-connectors-'))
  const vendors = new VendorStandIns(join(folder, 'packages'), folder)
  const baseEnv = {
    HOME: folder,
    USERPROFILE: folder,
    KORVANE_EXECUTION_ENVS_HOME: folder,
    KORVANE_NODE: process.execPath,
  }
  // Derived from the same environment that the service is given.
  const { nodeModules } = getManagedExecutionEnvironmentPaths(baseEnv).node
  const skills = { all: ['own'], enabled: ['own'] }
  const opened: string[] = []
  const installed: string[] = []
  const service = new CliConnectorService({
    baseEnv,
    homeDir: folder,
    openExternal: async url => void opened.push(url),
    skillGateway: {
      listSkillSlugs: () => skills.all,
      listEnabledSkillSlugs: () => skills.enabled,
      // Replaces the list inside the shared object, so read `skills.enabled` afresh after a
      // change.
      setEnabledSkillSlugs: (_wkpCode, enabled) => Object.assign(skills, { enabled }),
      importSkill: ({ slug }) => skills.all.push(slug),
    },
    async installDependencies({ language, packages: [spec = ''] }) {
      const name = spec.replace(/@[\d.]+$/, '')
      cpSync(join(folder, 'packages', name), join(nodeModules, name), { recursive: true })
      installed.push(spec)
      return { language, packages: [spec], stdout: '', stderr: '' }
    },
    ...options,
  })
  const remove = () => rmSync(folder, { recursive: true, force: true })
  return { folder, service, vendors, skills, opened, installed, remove }
}
