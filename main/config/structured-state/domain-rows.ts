import type { Connection } from '../../store/database-runtime'

/** How the list of one configuration document lies in rows of its own. */
export interface DomainRows {
  load(connection: Connection, workspaceId: string): unknown
  replace(connection: Connection, workspaceId: string, value: unknown, now: number): void
}
