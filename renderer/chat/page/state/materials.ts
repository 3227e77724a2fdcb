import type { ArtifactView } from '../../../conversation/artifacts/artifact-view'
import { materialAssetToArtifactView } from '../../../conversation/artifacts/material-view'
import { getWorkspaceSessionApi } from '../../../shell/bridge/bridge'
import { LiveStore } from '../../../shell/stores/live-store'

const LISTED = 50

/** The newest files of the partner's material library, which prompts can refer to. */
export class MaterialsStore extends LiveStore<{ artifacts: ArtifactView[] }> {
  constructor(private readonly wkpCode: string) {
    super({ artifacts: [] })
  }

  protected begin() {
    void this.refresh()
  }

  refresh() {
    return this.takeLatest(
      'materials',
      listMaterials(this.wkpCode),
      artifacts => this.show(artifacts),
      error => {
        console.error('加载素材库失败:', error)
        this.show([])
      },
    )
  }

  private show(artifacts: ArtifactView[]) {
    this.set(next => {
      next.artifacts = artifacts
    })
  }
}

async function listMaterials(wkpCode: string): Promise<ArtifactView[]> {
  const api = getWorkspaceSessionApi()
  if (!(await api.getMaterialLibraryState(wkpCode)).enabled) return []
  const { enabled, assets } = await api.listMaterials(wkpCode, { limit: LISTED })
  return enabled ? assets.map(materialAssetToArtifactView) : []
}
