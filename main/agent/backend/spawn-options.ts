/*
 * Gathers what a new session can be started with: the stored connections with their models, the
 * workspace's sources, and the defaults. It only reads settings and starts nothing.
 */
import type { PermissionMode } from '../../../common/config/permission-modes'
import { getDefaultLlmConnection, getLlmConnections } from '../../config/llm/llm-connections'
import { modelEntryId } from '../../config/llm/model-renames'
import { loadAllSources } from '../../config/sources/sources'
import type { SpawnSessionHelp, SpawnSessionRequest } from '../../tools/session-server/session-tool-callbacks'

/** The tool's arguments; with `help` it only tells what a session can be started with. */
export type SpawnSessionInput = Partial<SpawnSessionRequest> & { help?: boolean }

/**
 * A source's `enabled` comes from the `isSourceActive` callback, not from the source's own
 * configuration.
 */
export function describeSpawnOptions(
  workspaceRootPath: string,
  permissionMode: PermissionMode,
  isSourceActive: (slug: string) => boolean,
): SpawnSessionHelp {
  // Read once, so the connection marked `isDefault` and the slug under `defaults` agree. A
  // connection without a model list gets an empty one.
  const defaultConnection = getDefaultLlmConnection()
  return {
    connections: getLlmConnections().map(({ slug, name, providerType, models = [], defaultModel }) => ({
      slug,
      name,
      isDefault: slug === defaultConnection,
      providerType,
      models: models.map(modelEntryId),
      defaultModel,
    })),
    sources: loadAllSources(workspaceRootPath).map(({ config: { slug, name, type } }) => ({
      slug,
      name,
      type,
      enabled: isSourceActive(slug),
    })),
    defaults: { defaultConnection, permissionMode },
  }
}
