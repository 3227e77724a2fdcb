/*
 * Builds a knowledge library on partners that a test has already opened, sharing their database,
 * files and workspaces so that both see the same records.
 */
import { RuntimePythonEnvironmentService } from '../../environments/python-environment'
import { createRuntimeHomePaths } from '../../environments/runtime-home'
import { runKnowledgeBaseInProcess } from '../../knowledge/testing'
import type { openPartners } from '../testing'
import { KnowledgeLibrary } from './knowledge-library'

/** The library of these partners, with the knowledge base in this thread. */
export function openKnowledgeLibrary(partners: Awaited<ReturnType<typeof openPartners>>): KnowledgeLibrary {
  // The partners' service fills the role of the scopes, so a source enabled by the library lands
  // there.
  const { database, files, workspaces, service: scopes } = partners
  runKnowledgeBaseInProcess()
  const python = new RuntimePythonEnvironmentService(createRuntimeHomePaths())
  return new KnowledgeLibrary({ database, files, workspaces, scopes, python })
}
