/*
 * Reports the state of the default Python environment for one partner, either as it is or after
 * creating it where it is missing. Both ways need the partner's folder first and then hand the
 * result to toStatus, which joins it with paths of the runtime home.
 */
import type { WorkspacePythonRuntimeStatus } from '../../../common/partners/profile'
import type { RuntimePythonEnsureResult, RuntimePythonEnvironmentService } from '../../environments/python-environment'
import type { RuntimeHomePaths } from '../../environments/runtime-home'
import { type BusinessWorkspaces, requirePartnerFolder } from '../profile/business-workspaces'

/** Says whether a partner can work with Python. All partners share one environment. */
export class PartnerPython {
  constructor(
    private readonly workspaces: BusinessWorkspaces,
    private readonly environments: RuntimePythonEnvironmentService,
    private readonly paths: RuntimeHomePaths,
  ) {}

  getPythonRuntimeStatus(wkpCode: string): WorkspacePythonRuntimeStatus {
    const folder = requirePartnerFolder(this.workspaces, wkpCode)
    // Creation is turned off, so asking for the status doesn't set up an environment.
    return this.toStatus(folder, this.environments.ensureDefault({ createIfMissing: false }))
  }

  /** Waits until the environment is made, if it is missing. */
  async ensurePythonRuntime(wkpCode: string): Promise<WorkspacePythonRuntimeStatus> {
    const folder = requirePartnerFolder(this.workspaces, wkpCode)
    // An unavailable Python can come back as a status instead of a rejection, so callers have to
    // look at status, as PartnerAgentWorkspace does.
    return this.toStatus(folder, await this.environments.ensureDefaultAsync({ createIfMissing: true }))
  }

  /**
   * Only workspaceRootPath depends on the partner. The two directory patterns are returned with
   * their braces unfilled, and error is a key of the result only when there is one.
   */
  private toStatus(workspaceRootPath: string, result: RuntimePythonEnsureResult): WorkspacePythonRuntimeStatus {
    const { envId, manifest, health } = result
    const { status, venvReady, basePythonReady, createAttempted, created, error } = health
    const { root, tmp } = this.paths.pythonEnv(envId)
    return {
      status,
      venvReady,
      basePythonReady,
      createAttempted,
      created,
      workspaceRootPath,
      runtimeDir: root,
      venvPath: manifest.venvPath,
      tmpDir: tmp,
      activePythonPath: manifest.pythonPath,
      basePythonPath: manifest.basePythonPath,
      dataDirPattern: 'runtime/work/{workspaceId}/{sessionId}/{taskOrRunId}/data',
      outputsDirPattern: 'runtime/work/{workspaceId}/{sessionId}/{taskOrRunId}/outputs',
      ...(error && { error }),
    }
  }
}
