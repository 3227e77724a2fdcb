/*
 * Works out what a role may use, at two moments. When a role is made, its profile or a fallback
 * becomes the tool scope stored with it. When a session asks, that stored scope is narrowed to
 * what the workspace offers, and the rest is reported as denied. Neither step changes its input.
 */
import type { DigitalHumanRoleProfile } from '../../../common/digital-humans/role-template'
import type { RuntimeScope, RuntimeToolScope } from '../../../common/digital-humans/tool-scope'
import { isMaterialLibraryOn } from '../../../common/partners/material-switch'
import { uniqueStrings } from '../../../common/unique-strings'
import { createLogger } from '../../logging/debug-logger'
import type { RoleInstance } from '../runtime-records'

export interface RuntimeScopeRequest {
  sessionId: string
  workspaceRoot: string
  role: RoleInstance
  workspaceTaskId?: string
  /** What the workspace offers. Without a list, all that the role has. */
  workspaceAvailableApps?: readonly string[]
  workspaceAvailableSources?: readonly string[]
}

export interface RuntimeScopeResolution {
  scope: RuntimeScope
  /** What the role has and the workspace doesn't offer. */
  denied: { apps: string[]; agents: string[]; sources: string[]; toolNames: string[] }
}

const logger = createLogger('digital-human:scope')

/** What a role may use in a session. */
export function resolveRuntimeScope(request: RuntimeScopeRequest): RuntimeScopeResolution {
  const { sessionId, workspaceRoot, role, workspaceTaskId } = request
  const { toolScope } = role
  // Apps and sources are narrowed separately, each against its own list, so a workspace may limit
  // one and leave the other open.
  const apps = splitByOffer(toolScope.apps, request.workspaceAvailableApps)
  const sources = splitByOffer(toolScope.sources, request.workspaceAvailableSources)
  // A role's agents come with the role, so no workspace can lack them.
  const { agents } = toolScope
  // Denied items are renamed in tool form: app `crm` becomes `app_crm` and source `docs` becomes
  // `source:docs`.
  const toolNames = [...apps.denied.map(code => `app_${code}`), ...sources.denied.map(slug => `source:${slug}`)]
  // Only the first 20 denied names are logged, to bound the entry; the count beside them covers
  // the full list.
  logger.debug('[digital-human:scope] resolved', {
    sessionId,
    roleInstanceId: role.id,
    workspaceTaskId,
    appCount: apps.offered.length,
    agentCount: agents.length,
    sourceCount: sources.offered.length,
    skillCount: toolScope.skills?.length ?? 0,
    materialLibraryEnabled: toolScope.features?.materialLibrary === true,
    deniedToolNames: toolNames.slice(0, 20),
    deniedToolCount: toolNames.length,
  })
  // The role's scope is spread first, so skills, features and filesystem pass unchanged while the
  // narrowed lists replace the originals.
  return {
    scope: {
      ...toolScope,
      apps: apps.offered,
      agents,
      sources: sources.offered,
      sessionId,
      workspaceRoot,
      roleInstanceId: role.id,
      workspaceTaskId,
    },
    denied: { apps: apps.denied, agents: [], sources: sources.denied, toolNames },
  }
}

/**
 * A missing list defaults to the items themselves, so nothing is denied. An empty list is
 * different and denies everything. For items `a, b` and offer `b, c`, `b` is offered, `a` denied
 * and `c` ignored. Order and duplicates are kept.
 */
function splitByOffer(
  items: readonly string[],
  available: readonly string[] = items,
): Record<'offered' | 'denied', string[]> {
  const isOffered = (item: string) => available.includes(item)
  return { offered: items.filter(isOffered), denied: items.filter(item => !isOffered(item)) }
}

/** The tool scope that a role begins with; the fallback is for a profile without one. */
export function roleProfileToolScope(
  profile: DigitalHumanRoleProfile | undefined,
  fallback: RuntimeToolScope,
): RuntimeToolScope {
  // Worked out before the branch, because the switch comes from the profile even when the rest of
  // the scope is the fallback.
  const materialLibrary = isMaterialLibraryOn(profile)
  const toolScope = profile?.toolScope
  if (!toolScope) return { ...fallback, features: { ...fallback.features, materialLibrary } }
  // Only the filesystem part falls back by itself. The lists of a profile with a tool scope are
  // not topped up from the fallback.
  const filesystem = toolScope.filesystem ?? fallback.filesystem
  // Features come from the tool scope or else from the profile's capabilities, and the material
  // switch is set last to override either. The filesystem key is left out when neither side has
  // one.
  return {
    apps: uniqueStrings(toolScope.apps),
    agents: uniqueStrings(toolScope.agents),
    sources: uniqueStrings(toolScope.sources),
    skills: uniqueStrings(toolScope.skills),
    features: { ...(toolScope.features ?? profile.capabilities), materialLibrary },
    ...(filesystem && { filesystem }),
  }
}
