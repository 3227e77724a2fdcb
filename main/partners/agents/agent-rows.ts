import { sha256 } from '../../../platform/sha256'
import type { Connection } from '../../store/database-runtime'

export interface AgentRow {
  id: string
  slug: string
  version: string
  current_version: number | null
  status: 'available' | 'disabled' | 'missing' | 'deleted'
  manifest_json: string
  created_at: number
  updated_at: number
}

/** A file of an agent. Those of a saved version lie below "versions/". */
export interface AgentFile {
  relativePath: string
  fileAssetId: string
  kind: 'manifest' | 'skill' | 'version-manifest' | 'version-skill' | 'version-release-note'
  version: number
}

/** A deleted agent keeps its row, so that its numbers are never given twice. */
export const findAgentRow = (connection: Connection, account: string, slug: string): AgentRow | undefined =>
  connection
    .prepare<[string, string], AgentRow>('SELECT * FROM runnable_agents WHERE account_id = ? AND slug = ?')
    .get(account, slug)

/** The id that the account's agent has, or gets. The first agent of a name has the plain one. */
export function agentId(connection: Connection, account: string, slug: string): string {
  const own = findAgentRow(connection, account, slug)
  if (own) return own.id
  const plain = `agent-${slug}`
  const isTaken = connection.prepare('SELECT 1 FROM runnable_agents WHERE id = ?').get(plain)
  // No slug has a dot.
  return isTaken ? `${plain}.${sha256(account).slice(0, 16)}` : plain
}

/** Where the files of an agent lie in the content area. */
export const agentFolder = (id: string): string => `agents/${id.slice('agent-'.length)}`

export function linkAgentFiles(connection: Connection, id: string, files: readonly AgentFile[], now: number): void {
  const upsert = connection.prepare(
    `INSERT INTO runnable_agent_files
       (agent_id, relative_path, file_asset_id, file_kind, version, created_at, updated_at)
     VALUES (@id, @relativePath, @fileAssetId, @kind, @version, @now, @now)
     ON CONFLICT (agent_id, relative_path) DO UPDATE SET file_asset_id = excluded.file_asset_id,
       file_kind = excluded.file_kind, version = excluded.version, updated_at = excluded.updated_at`,
  )
  for (const file of files) upsert.run({ ...file, id, now })
}
