import { resolve } from 'node:path'
import { type KnowledgePaths, knowledgePathsBelow } from './base/layout'

let resolveRoot = (workspaceRootPath: string): string => workspaceRootPath

/** Agents know a partner by the folder that they work in, services by its content folder. Both mean one knowledge. */
export function configureManagedKnowledgeRootResolver(resolver: typeof resolveRoot): void {
  resolveRoot = resolver
}

/** The folder that holds the folder "knowledge". */
export const managedWorkspaceRoot = (workspaceRootPath: string): string => resolve(resolveRoot(workspaceRootPath))

export const knowledgePaths = (workspaceRootPath: string): KnowledgePaths =>
  knowledgePathsBelow(managedWorkspaceRoot(workspaceRootPath))
