/*
 * Lets a page upload a file it names by path, once that path has passed the access check; each
 * failure returns to the page as an upload error.
 */
import { assets } from '../../../common/ipc/channels/apps'
import type { AssetUploadService } from '../../cloud/uploads'
import { validateFilePath } from '../../config/files/path-access'
import { handleFamily } from '../../desktop/handle-family'
import { pageErrorText } from '../../desktop/page-error-text'
import { getExplicitFileSelectionAllowedDirs } from '../files/selection-grants'

export function registerAssetIpc(service: AssetUploadService): void {
  handleFamily(assets, {
    async upload(_context, file) {
      try {
        // The file may lie anywhere, but everybody can read it afterwards: keys and stored secrets stay here.
        const chosenDirs = await getExplicitFileSelectionAllowedDirs(file.path)
        // The checked path replaces the page's own. Awaiting the upload here lets the catch below
        // word its failures too.
        return await service.upload({ ...file, path: await validateFilePath(file.path, chosenDirs) })
      } catch (error) {
        throw new Error(`OSS 上传过程出错: ${pageErrorText(error)}`, { cause: error })
      }
    },
  })
}
