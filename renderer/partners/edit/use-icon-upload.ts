import { useRef, useState } from 'react'
import { pageGlobals } from '../../shell/bridge/bridge'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { MAX_WORKSPACE_ICON_SIZE } from './partner-form'

/** Sends a picture to the cloud's storage and hands over its address. One at a time. */
export function useIconUpload(onUploaded: (url: string) => void) {
  const [uploading, setUploading] = useState(false)
  const running = useRef(false)

  const uploadCustomIconFile = async (file: File) => {
    if (running.current) return
    if (file.size > MAX_WORKSPACE_ICON_SIZE) return appToast.error('图标文件大小不能超过 2MB')
    const { api } = pageGlobals()
    const path = api?.getFilePath(file)
    if (!api || !path) return appToast.error('获取文件路径失败，请重试')
    running.current = true
    setUploading(true)
    try {
      const { downloadUrl } = await api.doOssUpload({ name: file.name, path, type: file.type })
      onUploaded(downloadUrl)
      appToast.success('自定义图标上传成功')
    } catch (error) {
      console.error('上传图标失败:', error)
      appToast.error(failureText(error, '上传图标失败'))
    } finally {
      running.current = false
      setUploading(false)
    }
  }

  return { uploading, uploadCustomIconFile }
}
