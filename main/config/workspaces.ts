/*
 * Keeps the list of workspaces in the stored configuration and finds entries in it. Adding
 * compares root folders by a normalized key: a known folder has its entry updated in place, and a
 * new one first gets its folder and configuration and then joins the list. Both paths change the
 * loaded configuration object and then save it, so a change counts once saveConfig has run.
 */
import { randomBytes } from 'node:crypto'
import type { Workspace } from '../../common/config/stored-config'
import { expandPath } from '../store/paths'
import { textOrNull } from '../store/stored-values'
import { loadOrCreateStoredConfig, loadStoredConfig, saveConfig } from './stored-config'
import { createWorkspaceAtPath } from './workspace-config'

export const getWorkspaces = (): Workspace[] => loadStoredConfig()?.workspaces ?? []

export function getWorkspaceByNameOrId(nameOrId: string): Workspace | null {
  const name = nameOrId.toLowerCase()
  // An id must match exactly, a name in any case. The first entry that matches either way wins, so
  // list order decides between equal names.
  return getWorkspaces().find(entry => entry.id === nameOrId || entry.name.toLowerCase() === name) ?? null
}

export type NewWorkspace = Pick<Workspace, 'name' | 'rootPath'> & Partial<Workspace>

/** Adds a workspace, or updates the one that has this folder already. */
export function addWorkspace(fields: NewWorkspace): Workspace {
  const config = loadOrCreateStoredConfig()
  const rootKey = normalizeWorkspaceRootKey(fields.rootPath)
  const sameFolder = config.workspaces.filter(entry => normalizeWorkspaceRootKey(entry.rootPath) === rootKey)
  const [known] = sameFolder
  if (known) {
    // Every store finds a workspace by the exact text of its folder, so the stored spelling stays.
    const { id, createdAt, rootPath } = known
    const slug = extractWorkspaceSlugFromPath(rootPath, known.slug)
    // Order matters here: the given fields override the stored ones, and the last four then
    // override the given ones, so a caller can't change the identity or the folder of an entry.
    const updated = { ...known, ...fields, id, createdAt, rootPath, slug }
    // Further entries with the same folder are dropped and the first one keeps its place in the
    // list.
    config.workspaces = config.workspaces
      .filter(entry => entry === known || !sameFolder.includes(entry))
      .map(entry => (entry === known ? updated : entry))
    saveConfig(config)
    return updated
  }

  const rootPath = expandPath(fields.rootPath)
  // Runs before the list is touched, so if it throws, no entry points to a workspace that was not
  // set up.
  const { id, slug, createdAt } = createWorkspaceAtPath(
    rootPath,
    fields.name,
    {},
    textOrNull(fields.id) ?? generateWorkspaceId(),
  )
  const added: Workspace = {
    ...fields,
    id,
    slug: extractWorkspaceSlugFromPath(rootPath, slug),
    rootPath,
    createdAt,
  }
  config.workspaces.push(added)
  // Later additions leave the active workspace as it is.
  if (config.workspaces.length === 1) config.activeWorkspaceId = added.id
  saveConfig(config)
  return added
}

/** The layout of a UUID. */
export const generateWorkspaceId = (): string =>
  randomBytes(16)
    .toString('hex')
    .replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')

/** The form in which two root folders are compared. */
export function normalizeWorkspaceRootKey(rootPath: string): string {
  // Trailing separators go, so '/a/b/' and '/a/b' get the same key. On Windows case is ignored as
  // well.
  const key = expandPath(rootPath).replace(/[/\\]+$/, '')
  return process.platform === 'win32' ? key.toLowerCase() : key
}

/**
 * Takes the last part that isn't empty: 'C:\work\proj' gives 'proj'. '/' has no such part and
 * gives the fallback.
 */
export const extractWorkspaceSlugFromPath = (rootPath: string, fallback: string): string =>
  rootPath.split(/[/\\]/).findLast(Boolean) ?? fallback
