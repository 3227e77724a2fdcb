/*
 * Puts a partner's profile together from database rows and files, and takes it apart again when it
 * is saved. Settings, bindings and channels are rows; the AGENTS.md, the channel secrets and the
 * parsing token are files. Each public method first resolves the given name to the workspace's id,
 * which the rows and file places are keyed by. A change reads the whole profile, lays the patch
 * over it, saves new files, writes the rows in one transaction, and only then removes files that
 * are no longer used.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../../common/is-record'
import type {
  WorkspaceChannelConfig,
  WorkspaceKnowledgeSettings,
  WorkspaceSessionProfile,
} from '../../../common/partners/profile'
import { uniqueStrings } from '../../../common/unique-strings'
import { parseIsoTime } from '../../digital-humans/runs/iso-time'
import { normalizeWorkspaceKnowledgeSettings } from '../../knowledge/cloud-parsing-settings'
import { log } from '../../logging/product-log'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import { toJson } from '../../store/stored-values'
import { findLiveWorkspace } from '../../store/workspace-lookup'
import { channelSecretPlace, PartnerSecrets, parsingTokenPlace, storageId } from './partner-secrets'
import {
  type ChannelRow,
  findProfileRow,
  parseColumn,
  readBindings,
  readChannelRows,
  replaceBindings,
  replaceChannelRows,
  saveProfileRow,
  toProfileColumns,
} from './profile-rows'

/** Lists are replaced as a whole. A role profile that is named without a value is cleared. */
export type ProfilePatch = Partial<Omit<WorkspaceSessionProfile, 'wkpCode' | 'agentsMdRef' | 'createdAt' | 'updatedAt'>>

/**
 * The creation time serves as both times of a profile that has no row yet.
 */
interface PartnerWorkspace {
  id: string
  created_at: number
}

/** Keeps what the system remembers of each partner. The partner is named by its code or its workspace's id. */
export class WorkspaceSessionStorage {
  private readonly secrets: PartnerSecrets

  constructor(
    private readonly database: DatabaseRuntime,
    private readonly files: FileAssetService,
  ) {
    this.secrets = new PartnerSecrets(files)
  }

  /**
   * Accepts the business code or the id, with blanks around it ignored. A blank name fails before
   * the database is asked, and an unknown one throws, so callers can rely on getting a workspace.
   */
  resolveWorkspace(wkpCode: string): PartnerWorkspace {
    const code = wkpCode.trim()
    if (!code) throw new Error('Workspace code is required')
    const workspace = this.database.read(connection => {
      const found = findLiveWorkspace(connection, code, ['businessCode', 'id'])
      return (
        found &&
        connection
          .prepare<[string], PartnerWorkspace>('SELECT id, created_at FROM workspaces WHERE id = ?')
          .get(found.id)
      )
    })
    if (!workspace) throw new Error(`Workspace not found: ${wkpCode}`)
    return workspace
  }

  /**
   * The code comes back exactly as it was given: who asks by id finds the id in `wkpCode`.
   */
  get(wkpCode: string): WorkspaceSessionProfile {
    const workspace = this.resolveWorkspace(wkpCode)
    const { id } = workspace
    // One transaction for all the reads keeps the row, the bindings and the channels from
    // different states out of one profile. A partner without a row is not an error: it gets the
    // default columns and its workspace's creation time.
    return this.database.readTransaction(connection => {
      const row = findProfileRow(connection, id)
      return {
        wkpCode,
        ...toProfileColumns(row),
        knowledgeSettings: this.readKnowledgeSettings(id, row?.knowledge_settings_json),
        enabledAgentSlugs: readBindings(connection, 'agents', id),
        enabledAppIds: readBindings(connection, 'apps', id),
        channelConfigs: readChannelRows(connection, id).map(channel => this.toChannelConfig(id, channel)),
        createdAt: isoTime(row?.created_at ?? workspace.created_at),
        updatedAt: isoTime(row?.updated_at ?? workspace.created_at),
      }
    })
  }

  upsert(wkpCode: string, patch: ProfilePatch): WorkspaceSessionProfile {
    const { id } = this.resolveWorkspace(wkpCode)
    // A field that is undefined counts as not given; otherwise the spread below would wipe the
    // stored value. Null passes, since it is a value: `{ llmConnectionSlug: null }` clears the
    // connection.
    const given = Object.fromEntries(Object.entries(patch).filter(([, value]) => value !== undefined))
    const profile: WorkspaceSessionProfile = { ...this.get(wkpCode), ...given }
    // The role is the exception: the filter above has dropped an undefined role, but naming the
    // key is enough to clear it.
    if ('digitalHumanRoleProfile' in patch) profile.digitalHumanRoleProfile = patch.digitalHumanRoleProfile ?? null
    profile.knowledgeSettings = normalizeWorkspaceKnowledgeSettings(profile.knowledgeSettings)

    // The files come first: a row never names a file that isn't there.
    const tokenPlace = parsingTokenPlace(id)
    // Runs on each change, even if the patch doesn't mention the token. This is how a token that
    // still lies in the column gets into its file. Without a result there is nothing to keep, and
    // the file is removed further down.
    const tokenFile = this.secrets.save(tokenPlace, profile.knowledgeSettings.cloudParsing.accessToken)
    // Building the rows saves the secrets, so it has to happen before the transaction. A patch
    // without channels leaves this undefined, and the channel rows stay as they are.
    const channelRows = patch.channelConfigs?.map(channel => this.toChannelRow(id, channel))
    // The earlier rows are read in the same transaction that replaces them, so they are exactly
    // those whose secrets may have become unused.
    const earlierRows = this.database.transaction(connection => {
      const earlier = readChannelRows(connection, id)
      saveProfileRow(connection, id, profile)
      // An empty list is truthy and clears the bindings; only a missing one leaves them alone.
      // Duplicates are dropped first: a, b, a is stored as a, b.
      if (patch.enabledAgentSlugs) replaceBindings(connection, 'agents', id, uniqueStrings(patch.enabledAgentSlugs))
      if (patch.enabledAppIds) replaceBindings(connection, 'apps', id, uniqueStrings(patch.enabledAppIds))
      if (channelRows) replaceChannelRows(connection, id, channelRows)
      return earlier
    })
    // Removal waits for the commit. If the transaction fails, the earlier rows remain and so do
    // the files they name.
    if (!tokenFile) this.secrets.remove(tokenPlace)
    if (channelRows) this.removeUnusedSecrets(id, earlierRows, channelRows)
    return this.get(wkpCode)
  }

  /** Removes profile and channels with their files. What the partner has bound stays. */
  delete(wkpCode: string): void {
    const { id } = this.resolveWorkspace(wkpCode)
    // The rows are the only record here of which files belong to the partner, so they are read
    // before they are deleted.
    const { channels, agentsMdRef } = this.database.transaction(connection => {
      const removed = {
        channels: readChannelRows(connection, id),
        agentsMdRef: findProfileRow(connection, id)?.agents_md_asset_id,
      }
      connection.prepare('DELETE FROM workspace_session_profiles WHERE workspace_id = ?').run(id)
      replaceChannelRows(connection, id, [])
      return removed
    })
    if (agentsMdRef) this.files.delete(agentsMdRef)
    // With no rows left, each earlier channel that had a secret counts as unused.
    this.removeUnusedSecrets(id, channels, [])
    this.secrets.remove(parsingTokenPlace(id))
  }

  /** The text of the partner's AGENTS.md. One that is lost can be written anew. */
  readContextFile(wkpCode: string): string {
    const { id } = this.resolveWorkspace(wkpCode)
    const file = this.database.read(connection => findProfileRow(connection, id))?.agents_md_asset_id
    // Covers both a partner without a row and a row that names no file.
    if (!file) return ''
    // The asset can still be recorded while its file is gone from disk. That is reported and
    // treated as empty text, since reading it would fail.
    if (!existsSync(this.files.get(file).absolutePath)) {
      log.warn(`[workspace-session] the AGENTS.md of ${id} is lost`)
      return ''
    }
    return Buffer.from(this.files.read(file)).toString()
  }

  /**
   * Replaces the text as a whole. The file is written first, so the row gets the id of an asset
   * that exists.
   */
  writeContextFile(wkpCode: string, content: string): void {
    const { id } = this.resolveWorkspace(wkpCode)
    const file = this.files.write({
      storageArea: 'content',
      relativePath: `workspaces/${storageId(id)}/AGENTS.md`,
      mimeType: 'text/markdown',
      data: content,
      replace: true,
    })
    this.database.transaction(connection => {
      // The update below reaches only an existing row. Without this step, a partner that still
      // lives on defaults would get a file that no row names.
      if (!findProfileRow(connection, id)) saveProfileRow(connection, id, this.get(wkpCode))
      connection
        .prepare('UPDATE workspace_session_profiles SET agents_md_asset_id = ?, updated_at = ? WHERE workspace_id = ?')
        .run(file.id, Date.now(), id)
    })
  }

  /** The partner's content folder. It is not the folder in which its agent works. */
  getWorkspaceDir(wkpCode: string): string {
    // Only computes the path and doesn't create the folder. It has to match the relative path in
    // `writeContextFile`; both use the id, so a partner named by code or by id gets the same
    // folder.
    return join(this.files.rootFor('content'), 'workspaces', storageId(this.resolveWorkspace(wkpCode).id))
  }

  private readKnowledgeSettings(workspaceId: string, column: string | undefined): WorkspaceKnowledgeSettings {
    const stored = column && parseColumn('knowledge settings', column)
    // A missing column, or one that holds no object, gives empty settings for the normalization to
    // fill. Other keys beside `cloudParsing` are not carried over.
    const cloudParsing = isRecord(stored) && isRecord(stored.cloudParsing) ? stored.cloudParsing : {}
    // Earlier versions kept the token in the column.
    const accessToken = this.secrets.read(parsingTokenPlace(workspaceId)) || cloudParsing.accessToken
    // The token is spread last and so replaces the column's. The sealed file wins; the column
    // counts only when the file gives an empty token.
    return normalizeWorkspaceKnowledgeSettings({ cloudParsing: { ...cloudParsing, accessToken } })
  }

  private toChannelConfig(workspaceId: string, row: ChannelRow): WorkspaceChannelConfig {
    // The credential id only tells whether there is a secret. Where it lies follows from the
    // workspace and the channel type.
    const { channel_type: channelType, credential_asset_id: credential } = row
    const stored = parseColumn(`channel configuration:${channelType}`, row.configuration_json)
    const { clientId, allowedSenders } = isRecord(stored) ? stored : {}
    // Values of the wrong type don't make the channel fail: a client id that isn't text becomes
    // ''. Senders become strings, 7 turning into '7', and without a list the key is left out
    // altogether.
    return {
      channelType,
      enabled: row.enabled === 1,
      config: {
        clientId: typeof clientId === 'string' ? clientId : '',
        clientSecret: credential ? this.secrets.read(channelSecretPlace(workspaceId, channelType)) : '',
        ...(Array.isArray(allowedSenders) && { allowedSenders: allowedSenders.map(String) }),
      },
      createdAt: isoTime(row.created_at),
      updatedAt: isoTime(row.updated_at),
    }
  }

  /**
   * Has a side effect: it saves the secret and puts the resulting id into the row. The JSON gets
   * only the client id and the senders, which keeps the secret out of the database.
   */
  private toChannelRow(workspaceId: string, channel: WorkspaceChannelConfig): ChannelRow {
    const { channelType, enabled, config } = channel
    const { clientId, clientSecret, allowedSenders } = config
    return {
      channel_type: channelType,
      enabled: enabled ? 1 : 0,
      configuration_json: toJson('channel.config', { clientId, allowedSenders }),
      credential_asset_id: this.secrets.save(channelSecretPlace(workspaceId, channelType), clientSecret),
      created_at: parseIsoTime('channel.createdAt', channel.createdAt),
      updated_at: parseIsoTime('channel.updatedAt', channel.updatedAt),
    }
  }

  /**
   * Compares by asset id but removes by place. It therefore relies on a secret saved again at the
   * same place keeping its id; with a new id, the secret just saved would be removed.
   */
  private removeUnusedSecrets(workspaceId: string, earlier: readonly ChannelRow[], rows: readonly ChannelRow[]): void {
    const used = new Set(rows.map(row => row.credential_asset_id))
    for (const { channel_type, credential_asset_id } of earlier) {
      if (credential_asset_id && !used.has(credential_asset_id)) {
        this.secrets.remove(channelSecretPlace(workspaceId, channel_type))
      }
    }
  }
}

/**
 * Throws a RangeError for a time outside the range of a date, so one damaged time makes the whole
 * profile unreadable.
 */
const isoTime = (time: number) => new Date(time).toISOString()
