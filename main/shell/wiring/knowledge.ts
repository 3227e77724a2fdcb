/*
 * Creates the knowledge library and wraps two of its upkeep jobs. Each wrapper logs a failure as a
 * warning and resolves all the same, so trouble with old documents cannot stop its caller.
 */
import { RuntimePythonEnvironmentService } from '../../environments/python-environment'
import { log } from '../../logging/product-log'
import { KnowledgeLibrary } from '../../partners/knowledge/knowledge-library'
import type { AppBootstrapContext, PartnerServices } from './context'

/**
 * Needs the partners' session service and the runtime service first; the type asks for just these
 * two, as the library itself is one of the partner services.
 */
export function createKnowledgeLibrary(
  context: AppBootstrapContext,
  partners: Pick<PartnerServices, 'workspaceSessionService' | 'digitalHumanRuntimeService'>,
): KnowledgeLibrary {
  return new KnowledgeLibrary({
    database: context.databaseRuntime,
    files: context.fileAssetService,
    workspaces: context.workspaceBridgeService,
    scopes: partners.workspaceSessionService,
    python: new RuntimePythonEnvironmentService(partners.digitalHumanRuntimeService.runtimeService.runtimeHome),
  })
}

export async function rereadDocuments({ knowledgeLibrary }: PartnerServices): Promise<void> {
  try {
    await knowledgeLibrary.rereadDocuments()
  } catch (error) {
    // The next start goes on.
    log.warn('[digital-human:knowledge] older documents were not all read anew:', error)
  }
}

/**
 * Awaits the marking, so a caller that waits knows the attempt is over, though not whether it
 * succeeded.
 */
export async function failInterruptedImports({ knowledgeLibrary }: PartnerServices): Promise<void> {
  try {
    await knowledgeLibrary.failInterruptedImports()
  } catch (error) {
    log.warn('[digital-human:knowledge] imports that were cut off could not be marked:', error)
  }
}
