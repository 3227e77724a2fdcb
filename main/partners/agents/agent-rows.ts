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

export const agentId = (slug: string): string => `agent-${slug}`

/** A deleted agent keeps its row, so that its numbers are never given twice. */
export const findAgentRow = (connection: Connection, slug: string): AgentRow | undefined =>
  connection.prepare<[string], AgentRow>('SELECT * FROM runnable_agents WHERE slug = ?').get(slug)

export function linkAgentFiles(connection: Connection, slug: string, files: readonly AgentFile[], now: number): void {
  const upsert = connection.prepare(
    `INSERT INTO runnable_agent_files
       (agent_id, relative_path, file_asset_id, file_kind, version, created_at, updated_at)
     VALUES (@agentId, @relativePath, @fileAssetId, @kind, @version, @now, @now)
     ON CONFLICT (agent_id, relative_path) DO UPDATE SET file_asset_id = excluded.file_asset_id,
       file_kind = excluded.file_kind, version = excluded.version, updated_at = excluded.updated_at`,
  )
  for (const file of files) upsert.run({ ...file, agentId: agentId(slug), now })
}
