/*
 * Holds the list of a partner's materials with its search text, and carries out imports and
 * removals. Both of these reload the list after a success, so what is shown comes from the main
 * process and is not patched here. Opening and revealing a file need no state and stand outside
 * the class.
 */
import { partnerMaterials } from '../../../common/ipc/channels/partners'
import type { WorkspaceMaterialAsset } from '../../../common/partners/material'
import { getAiApi } from '../../shell/bridge/bridge'
import { call } from '../../shell/bridge/call'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { LiveStore } from '../../shell/stores/live-store'

/** The most that the library hands out at once. */
const LISTED_AT_MOST = 500

interface MaterialsState {
  assets: WorkspaceMaterialAsset[]
  /** How many match; more than are listed in a large library. */
  assetCount: number
  search: string
  loading: boolean
  error: string
  importing: boolean
}

export class MaterialsStore extends LiveStore<MaterialsState> {
  constructor(private readonly wkpCode: string) {
    super({ assets: [], assetCount: 0, search: '', loading: true, error: '', importing: false })
  }

  protected begin() {
    void this.load()
  }

  /**
   * The old list stays in place while the new one is on its way.
   */
  readonly load = () => {
    this.set(next => {
      next.loading = true
    })
    // A search of blanks becomes undefined and so asks without a filter; ' logo ' asks for 'logo'.
    // The state keeps the text as typed, or the field would lose its spaces.
    const query = this.state.search.trim() || undefined
    const show = (list: Pick<MaterialsState, 'assets' | 'assetCount' | 'error'>) =>
      this.set(next => void Object.assign(next, list, { loading: false }))
    // Every load runs under the one key `list`, whether it comes from typing, a refresh or a
    // change.
    return this.takeLatest(
      'list',
      call(partnerMaterials.listMaterials, this.wkpCode, { query, limit: LISTED_AT_MOST }),
      ({ assets, assetCount }) => show({ assets, assetCount, error: '' }),
      failure => {
        console.error('加载素材库失败:', failure)
        // The list is emptied too, so that old results do not stand beside the error.
        show({ assets: [], assetCount: 0, error: failureText(failure, '加载素材库失败') })
      },
    )
  }

  /**
   * Asks again at each call; there is no delay here.
   */
  readonly search = (text: string) => {
    this.set(next => {
      next.search = text
    })
    void this.load()
  }

  /** The main process asks the user which. */
  async importMaterials(selectionMode: 'files' | 'folder') {
    const isFolder = selectionMode === 'folder'
    this.set(next => {
      next.importing = true
    })
    try {
      const options = { source: 'local', selectionMode } as const
      const { imported, failed } = await call(partnerMaterials.importMaterialFiles, this.wkpCode, options)
      // Both notes can appear: 3 added and 1 failed give a success and a warning. With none of
      // either there is no note.
      if (imported.length > 0) appToast.success(`${isFolder ? '已从文件夹添加' : '已添加'} ${imported.length} 个素材`)
      if (failed.length > 0) appToast.warning(`${failed.length} 个素材添加失败`)
      await this.load()
    } catch (failure) {
      appToast.error(failureText(failure, isFolder ? '添加素材文件夹失败' : '添加素材失败'))
    } finally {
      this.set(next => {
        next.importing = false
      })
    }
  }

  async remove(id: string) {
    try {
      await call(partnerMaterials.deleteMaterial, this.wkpCode, id)
      appToast.success('已移出素材库')
      await this.load()
    } catch (failure) {
      appToast.error(failureText(failure, '删除素材失败'))
    }
  }
}

/**
 * Resolves even after a failure, which is shown as a toast, so callers need not catch it.
 */
export const openMaterial = (path: string) =>
  getAiApi()
    .openFile(path)
    .catch(failure => appToast.error(failureText(failure, '打开素材失败')))

export const revealMaterial = (path: string) =>
  getAiApi()
    .revealInFinder(path)
    .catch(failure => appToast.error(failureText(failure, '显示素材位置失败')))
