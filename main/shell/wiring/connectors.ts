/*
 * Creates the service for command-line connectors and ties it to the installation paths, the
 * skills of the role templates and the system browser. A second function gives sessions the
 * connector context of their workspace, found by way of its code.
 */
import { desktopShell } from '../../../platform/desktop-shell/main'
import { connectorSettings } from '../../config/endpoints'
import { openWebAddress } from '../../desktop/system-actions'
import { listDigitalHumanSkillSlugs } from '../../digital-humans/skill-assets'
import { CliConnectorService } from '../../partners/connectors/cli-connector-service'
import type { SessionRuntimeHooks } from '../../sessions/session-runtime-hooks'
import type { AppBootstrapContext, PartnerServices } from './context'
import { resolveWorkspaceCode } from './workspace-code'

const PREPARE_AFTER_MS = 1_500

/** Soon afterwards it installs the programs that are missing; nobody waits for that. */
export function startConnectors({ digitalHumanTemplateService: roles }: PartnerServices): CliConnectorService {
  const { isPackaged, appPath: appRootPath, resourcesPath } = desktopShell().app
  const connectors = new CliConnectorService({
    hostRuntime: { isPackaged, appRootPath, resourcesPath },
    skillGateway: {
      listSkillSlugs: listDigitalHumanSkillSlugs,
      listEnabledSkillSlugs: roles.listEnabledSkillSlugs,
      setEnabledSkillSlugs: roles.setEnabledSkillSlugs,
      importSkill: roles.importSkill,
    },
    // openWebAddress reports failure by a falsy result. It becomes an error here, whose text asks
    // the user to check the default browser.
    async openExternal(url) {
      if (!(await openWebAddress(url))) throw new Error('无法打开系统浏览器，请检查默认浏览器设置后重试')
    },
  })
  // The service is returned before this timer fires. Because of unref, a pending preparation does
  // not keep the process alive.
  if (connectorSettings().preparesAtStart) setTimeout(() => connectors.prepareInBackground(), PREPARE_AFTER_MS).unref()
  return connectors
}

/**
 * satisfies checks the hook against SessionRuntimeHooks but keeps the exact type, so callers still
 * see that getConnectorContext is present.
 */
export const connectorHooks = (
  { workspaceBridgeService }: Pick<AppBootstrapContext, 'workspaceBridgeService'>,
  connectors: CliConnectorService,
) =>
  ({
    // A session without a workspace code gets an empty context, and the connectors are not asked.
    getConnectorContext(session) {
      const code = resolveWorkspaceCode(workspaceBridgeService, session)
      return code ? connectors.getRuntimeContext(code) : ''
    },
  }) satisfies Partial<SessionRuntimeHooks>
