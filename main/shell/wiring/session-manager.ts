import { join } from 'node:path'
import { buildBackendHostRuntimeContext } from '../../agent/creation/backend-context'
import { initializeBackendHostRuntime } from '../../agent/creation/runtime-bootstrap'
import { BUILTIN_SKILLS_DIR_ENV } from '../../config/skills/builtin-skills-root'
import { setPowerShellValidatorRoot } from '../../permissions/commands/powershell-parser'
import { EmbeddedServer } from '../../sessions/embedded-server'
import type { SessionManager } from '../../sessions/session-manager'
import { runtimeResourcesRoot } from '../../store/resources'

/** Tells the agents what this installation brings along for them, and reads the stored sessions. */
export async function startSessionManager(): Promise<SessionManager> {
  const resources = runtimeResourcesRoot()
  // Child processes know no other way to the skills.
  process.env[BUILTIN_SKILLS_DIR_ENV] ||= join(resources, 'bundled-skills')
  setPowerShellValidatorRoot(join(resources, 'permissions'))
  initializeBackendHostRuntime(buildBackendHostRuntimeContext())
  const { sessionManager } = await EmbeddedServer.create()
  // A program that was killed has left them running.
  void sessionManager.endShells()
  return sessionManager
}
