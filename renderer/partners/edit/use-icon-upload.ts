import { appToast } from '../../shell/feedback/toast'
import { usePictureUpload } from '../../shell/use-picture-upload'
import { MAX_WORKSPACE_ICON_SIZE } from './partner-form'

/** Sends a partner's own icon to the cloud's storage and hands over its address. */
export function useIconUpload(onUploaded: (url: string) => void) {
  const { uploading, upload } = usePictureUpload(url => {
    onUploaded(url)
    appToast.success('自定义图标上传成功')
  })
  const uploadCustomIconFile = (file: File) =>
    file.size > MAX_WORKSPACE_ICON_SIZE ? appToast.error('图标文件大小不能超过 2MB') : upload(file)
  return { uploading, uploadCustomIconFile }
}
