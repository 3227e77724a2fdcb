import { inMegabytes, MAX_ICON_BYTES } from '../../../common/limits'
import { appToast } from '../../shell/feedback/toast'
import { usePictureUpload } from '../../shell/use-picture-upload'

/** Sends a partner's own icon to the cloud's storage and hands over its address. */
export function useIconUpload(onUploaded: (url: string) => void) {
  const { uploading, upload } = usePictureUpload(url => {
    onUploaded(url)
    appToast.success('自定义图标上传成功')
  })
  const uploadCustomIconFile = (file: File) =>
    file.size > MAX_ICON_BYTES ? appToast.error(`图标文件大小不能超过 ${inMegabytes(MAX_ICON_BYTES)}`) : upload(file)
  return { uploading, uploadCustomIconFile }
}
