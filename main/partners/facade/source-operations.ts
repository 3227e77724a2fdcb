import type { CreateSourceInput, FolderSourceConfig, LoadedSource } from '../../../common/sources/source-types'
import { redactCommandText } from '../../../platform/journal/command-credentials'
import { getCredentialManager } from '../../config/credentials/credential-manager'
import { mergeSourceConfigSecrets, splitSourceConfigSecrets } from '../../config/sources/source-secrets'
import {
  createSource,
  deleteSource,
  loadSource,
  loadWorkspaceSources,
  markSourceAuthenticated,
  saveSourceConfigSecure,
} from '../../config/sources/sources'
import { log } from '../../logging/product-log'
import type { SessionManager } from '../../sessions/session-manager'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import type { InstalledPort } from '../../store/install-once'
import { refusesCredential } from '../../tools/source-test/refuses-credential'
import type { AgentWorkspaces } from './agent-workspaces'
import type { OfficialConnector } from './official-connector'
import type { SourceScopeGateway } from './source-scope-gateway'

export interface NewWorkspaceSource extends CreateSourceInput {
  tagline?: string
}

/** The sources of workspaces, as pages list, change and sign in to them. */
export class SourceOperations {
  constructor(
    private readonly sessions: Pick<SessionManager, 'registry' | 'auth' | 'idlePools'>,
    private readonly workspaces: Pick<AgentWorkspaces, 'getWorkspaceOrThrow'>,
    private readonly officialConnector: OfficialConnector,
    private readonly sourceScope: Pick<InstalledPort<SourceScopeGateway>, 'peek'>,
  ) {}

  /** The sources of all workspaces. */
  async listSources(): Promise<LoadedSource[]> {
    // A workspace that can't be read must not hide the others.
    const lists = this.sessions.registry.getWorkspaces().map(({ rootPath }) => this.list(rootPath).catch(() => []))
    return (await Promise.all(lists)).flat()
  }

  async getWorkspaceSources(workspace: string): Promise<LoadedSource[]> {
    return this.list(this.rootOf(workspace))
  }

  private async list(rootPath: string): Promise<LoadedSource[]> {
    this.officialConnector.ensureOfficialConnectorSource(rootPath)
    return Promise.all(loadWorkspaceSources(rootPath).map(describeForPage))
  }

  async createWorkspaceSource(workspace: string, { tagline, ...input }: NewWorkspaceSource): Promise<LoadedSource> {
    const rootPath = this.rootOf(workspace)
    const created = await createSource(rootPath, input)
    const text = tagline?.trim()
    if (text) await saveSourceConfigSecure(rootPath, { ...created, tagline: text })
    return describeForPage(requireSource(rootPath, created.slug, 'Failed to load created source'))
  }

  async updateWorkspaceSource(
    workspace: string,
    slug: string,
    patch: Partial<FolderSourceConfig>,
  ): Promise<LoadedSource> {
    const rootPath = this.rootOf(workspace)
    const source = requireSource(rootPath, slug, 'Source not found')
    const stored = await getSourceCredentialManager().loadPrivateConfig(source)
    const { mcp, api, local, ...patched } = { ...source.config, ...patch }
    // Secrets are saved as a whole, and the page knows only those that it changes.
    const merged = mergeSourceConfigSecrets(
      {
        ...patched,
        slug: source.config.slug,
        id: source.config.id,
        ...(patched.type === 'mcp' && mcp && { mcp }),
        ...(patched.type === 'api' && api && { api }),
        ...(patched.type === 'local' && local && { local }),
      },
      stored,
    )
    await saveSourceConfigSecure(rootPath, merged)
    if (stored && !splitSourceConfigSecrets(merged).privateConfig) {
      await getCredentialManager().delete({ type: 'source_config', workspaceId: source.workspaceId, sourceId: slug })
    }
    this.sessions.idlePools.disconnectSources(rootPath, other => other === slug)
    return requireSource(rootPath, slug, 'Failed to load updated source')
  }

  async deleteWorkspaceSource(workspace: string, slug: string): Promise<void> {
    const rootPath = this.rootOf(workspace)
    const source = loadSource(rootPath, slug)
    if (source) await getSourceCredentialManager().deleteAll(source)
    deleteSource(rootPath, slug)
    this.sessions.idlePools.disconnectSources(rootPath, other => other === slug)
    const scope = this.sourceScope.peek()
    const enabled = scope?.get(rootPath) ?? []
    if (enabled.includes(slug)) {
      scope?.set(
        rootPath,
        enabled.filter(other => other !== slug),
      )
    }
  }

  async authorizeWorkspaceSource(workspace: string, slug: string): Promise<LoadedSource> {
    const source = requireSource(this.rootOf(workspace), slug, 'Source not found')
    const { type, mcp, api } = source.config
    const authType = mcp?.authType ?? api?.authType ?? 'none'
    if (authType === 'none' || (type === 'mcp' && mcp?.transport === 'stdio')) {
      markSourceAuthenticated(source.workspaceRootPath, slug)
    } else if (authType === 'oauth') {
      const { success, error } = await getSourceCredentialManager().authenticate(source)
      if (!success) throw new Error(error || '连接器授权失败')
    } else {
      throw new Error('该连接器需要先填写访问凭据')
    }
    return this.finishSignIn(source)
  }

  async saveWorkspaceSourceCredential(workspace: string, slug: string, credential: string): Promise<LoadedSource> {
    const source = requireSource(this.rootOf(workspace), slug, 'Source not found')
    const value = credential.trim()
    if (!value) throw new Error('访问凭据不能为空')
    const credentials = getSourceCredentialManager()
    await credentials.save(source, { value })
    markSourceAuthenticated(source.workspaceRootPath, slug)
    if (await refusesCredential(requireSource(source.workspaceRootPath, slug, 'Source not found'))) {
      const message = `${source.config.name}不接受这个凭据，请检查后重新填写`
      credentials.markSourceNeedsReauth(source, message)
      throw new Error(message)
    }
    return this.finishSignIn(source)
  }

  /** Conversations that waited for the source go on. */
  private async finishSignIn({ workspaceRootPath, workspaceId, config }: LoadedSource): Promise<LoadedSource> {
    try {
      await this.sessions.auth.completeRequestsForSource(workspaceId, config.slug)
    } catch (error) {
      log.error(`[sources] Failed to continue the sessions that waited for ${config.slug}:`, error)
    }
    return requireSource(workspaceRootPath, config.slug, 'Failed to reload authorized source')
  }

  private rootOf(workspace: string): string {
    return this.workspaces.getWorkspaceOrThrow(workspace).rootPath
  }
}

/** With what a page shows and can't read itself. */
async function describeForPage(source: LoadedSource): Promise<LoadedSource> {
  const credentials = getSourceCredentialManager()
  const described = { ...source, credentialStatus: await credentials.inspectCredentialStatus(source) }
  if (source.config.mcp?.transport !== 'stdio') return described
  // A source whose secrets can't be read is listed all the same.
  const { config } = await credentials.hydratePrivateConfig(source).catch(() => source)
  const words = [config.mcp?.command, ...(config.mcp?.args ?? [])]
  return { ...described, commandLine: redactCommandText(words.filter(Boolean).join(' ')) }
}

function requireSource(workspaceRootPath: string, slug: string, problem: string): LoadedSource {
  const source = loadSource(workspaceRootPath, slug)
  if (!source) throw new Error(`${problem}: ${slug}`)
  return source
}
