/*
 * Creates the runtime service of the digital humans and sees to the Python environment they use.
 * The installation's paths are handed to the service when it is built; preparePython later works
 * through that same service.
 */
import { errorText } from '../../../common/error-text'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { DigitalHumanRuntimeService } from '../../digital-humans/runtime/digital-human-runtime-service'
import type { RunnableAgentResolver } from '../../digital-humans/runtime/runtime-agent-executor'
import type { RuntimePythonEnsureInput } from '../../environments/python-environment'
import { log } from '../../logging/product-log'
import type { AppBootstrapContext } from './context'

/**
 * Needs only the database and the file service from the context, so it can run while the later
 * services are still missing.
 */
export const createDigitalHumanRuntime = (
  { databaseRuntime, fileAssetService }: Pick<AppBootstrapContext, 'databaseRuntime' | 'fileAssetService'>,
  agentResolver: RunnableAgentResolver,
): DigitalHumanRuntimeService =>
  new DigitalHumanRuntimeService({
    databaseRuntime,
    fileAssetService,
    agentResolver,
    runtimePythonEnvironment: pythonDefaults(),
  })

/** Tells the search for a Python where this installation lies. */
export function pythonDefaults(): RuntimePythonEnsureInput {
  const { appPath, resourcesPath, isPackaged } = desktopShell().app
  // The values serve as environment variables, which hold text only, so the packaged flag becomes
  // '1' or '0'.
  return {
    baseEnv: {
      DRELLIS_APP_ROOT: appPath,
      DRELLIS_RESOURCES_PATH: resourcesPath,
      DRELLIS_IS_PACKAGED: isPackaged ? '1' : '0',
    },
  }
}

/** Makes the Python that digital humans work with, when it is missing. Nobody waits for it. */
export async function preparePython({ runtimeService }: DigitalHumanRuntimeService): Promise<void> {
  // Failure comes in two ways, as health.error in a normal result or as a thrown error. Both end
  // in this warning, so the returned promise does not reject and the caller need not wait for it.
  const warn = (reason: string) => log.warn('[runtime:python-env] background provisioning failed', reason)
  try {
    const { health } = await runtimeService.pythonEnvironment.ensureDefaultAsync({ createIfMissing: true })
    if (health.error) warn(health.error)
  } catch (error) {
    warn(errorText(error))
  }
}
