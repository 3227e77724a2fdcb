/*
 * Keeps the list of a partner's library files and changes it through the workspace session API.
 * Adding and removing don't touch the list themselves: they call the API and then `refresh`, which
 * reads the library anew. A library that is off and one that could not be read both end as the
 * same empty state.
 */
import type { ArtifactView } from '../../../conversation/artifacts/artifact-view'
import { materialAssetToArtifactView } from '../../../conversation/artifacts/material-view'
import { getWorkspaceSessionApi, pageGlobals } from '../../../shell/bridge/bridge'
import { appToast } from '../../../shell/feedback/toast'
import { LiveStore } from '../../../shell/stores/live-store'

const LISTED = 50

interface MaterialsState {
  /** Whether the partner has a library. */
  enabled: boolean
  artifacts: ArtifactView[]
}

/**
 * Also the starting state, so `add` refuses until the first refresh has found the library enabled.
 */
const OFF: MaterialsState = { enabled: false, artifacts: [] }

/** The newest files of the partner's material library, which prompts can refer to. */
export class MaterialsStore extends LiveStore<MaterialsState> {
  constructor(private readonly wkpCode: string) {
    super(OFF)
  }

  protected begin() {
    void this.refresh()
  }

  refresh() {
    return this.takeLatest(
      'materials',
      listMaterials(this.wkpCode),
      library => this.show(library),
      error => {
        console.error('加载素材库失败:', error)
        this.show(OFF)
      },
    )
  }

  /** Keeps a copy of a file of that conversation. Rejects with a text for the user. */
  async add({ artifactId, title, path, relativePath, ...view }: ArtifactView, sessionId: string | undefined) {
    // Refusals like this one show a toast and resolve, so a caller can't take a resolved promise
    // as proof that the file was added.
    if (!this.state.enabled) return void appToast.error('当前数字人未启用素材库')
    const api = getWorkspaceSessionApi()
    const details = { title, source: toMaterialSource(view) }
    // The id wins where a record has both an id and a path; the path then goes unused.
    if (artifactId) {
      const origin = { sessionId, artifactId, relativePath }
      await api.addMaterialFromArtifact(this.wkpCode, artifactId, { ...details, origin })
    } else if (path) {
      const origin = { sessionId, path, relativePath }
      await api.addMaterialFromPath(this.wkpCode, { ...details, origin, sourcePath: path })
    } else throw new Error('素材文件缺少本地路径')
    appToast.success('已加入素材库')
    await this.refresh()
  }

  /** Takes a material out of the library. Rejects with a text for the user. */
  async remove({ artifactId, metadata }: ArtifactView) {
    // Checked first, so a record with an `artifactId` is refused whatever its metadata says.
    if (artifactId) return void appToast.info('最终产物由系统管理，不能在这里删除')
    if (metadata?.artifactKind !== 'material' || !metadata.materialId)
      return void appToast.error('当前文件不能从素材库移除')
    const api = pageGlobals().workspaceSessionApi
    if (!api) return void appToast.error('当前素材库服务未就绪')
    await api.deleteMaterial(this.wkpCode, metadata.materialId)
    appToast.success('已移出素材库')
    // Reading again also lets a file beyond the limit move up: with 51 files, removing a listed
    // one makes room for the last.
    await this.refresh()
  }

  private show(library: MaterialsState) {
    this.set(next => Object.assign(next, library))
  }
}

function toMaterialSource({ source, metadata }: Pick<ArtifactView, 'source' | 'metadata'>) {
  // An upload is recognised by its metadata before `source` is looked at, so it stays
  // `session_upload` even with the source `workspace-artifact`.
  if (metadata?.artifactKind === 'upload') return 'session_upload'
  return source === 'workspace-artifact' ? 'workspace_artifact' : 'session_artifact'
}

async function listMaterials(wkpCode: string): Promise<MaterialsState> {
  const api = getWorkspaceSessionApi()
  // Nothing is listed for a partner without a library.
  if (!(await api.getMaterialLibraryState(wkpCode)).enabled) return OFF
  const { enabled, assets } = await api.listMaterials(wkpCode, { limit: LISTED })
  // The list answer brings its own flag, which counts if the library was switched off between the
  // two calls.
  return enabled ? { enabled, artifacts: assets.map(materialAssetToArtifactView) } : OFF
}
