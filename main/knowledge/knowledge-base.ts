import { join, resolve } from 'node:path'
import { desktopShell } from '../../platform/desktop-shell/main'
import type { KnowledgeIngestInput, KnowledgeIngestResult } from './base/ingest'
import type { KnowledgeLintResult } from './base/lint'
import type { KnowledgeQueryInput, KnowledgeQueryResult } from './base/query'
import { managedWorkspaceRoot } from './knowledge-root'
import { KNOWLEDGE_THREAD_FILE, type KnowledgeThread, KnowledgeThreadClient } from './thread-client'
import type { OperationName, ThreadOperations } from './thread-operations'

// The knowledge base as the main process sees it. Its files belong to a thread, since an index may have 200 MB.

let thread: KnowledgeThread | undefined
/** The last change that was asked for, by managed root. */
const lines = new Map<string, Promise<unknown>>()

/** For where no desktop shell says where the built script lies. */
export function configureKnowledgeThread(replacement: KnowledgeThread): void {
  thread = replacement
}

export async function endKnowledgeThread(): Promise<void> {
  await thread?.end()
}

/** Waits for nobody. Whoever changes something with it does so inside `inKnowledgeLine`. */
export function callKnowledgeThread<Name extends OperationName>(
  name: Name,
  ...input: Parameters<ThreadOperations[Name]>
): Promise<Awaited<ReturnType<ThreadOperations[Name]>>> {
  thread ??= new KnowledgeThreadClient(join(desktopShell().app.appPath, KNOWLEDGE_THREAD_FILE))
  // The thread answers with what the operation of that name returns.
  return thread.call(name, input) as Promise<Awaited<ReturnType<ThreadOperations[Name]>>>
}

/**
 * Runs the work when the earlier changes of this knowledge base are done, and keeps later ones waiting. Questions
 * don't wait. The work must not await anything that joins the same line, such as `ingestKnowledgeSource`.
 */
export async function inKnowledgeLine<T>(
  workspaceRootPath: string,
  work: (root: string) => T | Promise<T>,
): Promise<T> {
  const root = managedWorkspaceRoot(workspaceRootPath)
  const run = () => work(root)
  const result = (lines.get(root) ?? Promise.resolve()).then(run, run)
  lines.set(root, result)
  try {
    return await result
  } finally {
    if (lines.get(root) === result) lines.delete(root)
  }
}

/** Adds a file that lies in the workspace. */
export const ingestKnowledgeSource = (
  workspaceRootPath: string,
  input: KnowledgeIngestInput,
): Promise<KnowledgeIngestResult> =>
  inKnowledgeLine(workspaceRootPath, root =>
    callKnowledgeThread('ingestKnowledgeSource', root, input, resolve(workspaceRootPath)),
  )

/** Rebuilds the search index first, if it is not current. */
export const answerKnowledgeQuery = async (
  workspaceRootPath: string,
  input: KnowledgeQueryInput,
): Promise<KnowledgeQueryResult> =>
  callKnowledgeThread('answerKnowledgeQuery', managedWorkspaceRoot(workspaceRootPath), input)

export const lintKnowledgeBase = (workspaceRootPath: string, input: { fix?: boolean }): Promise<KnowledgeLintResult> =>
  inKnowledgeLine(workspaceRootPath, root => callKnowledgeThread('lintKnowledgeBase', root, input))
