import { useRef, useState } from 'react'
import { pageGlobals } from './bridge/bridge'
import { failureText } from './feedback/error-text'
import { appToast } from './feedback/toast'
import { readPicture } from './read-picture'

/** Sends an icon to the cloud's storage and hands over its address. One at a time. */
export function usePictureUpload(onUploaded: (url: string) => void) {
  const [uploading, setUploading] = useState(false)
  const running = useRef(false)

  const upload = async (file: File) => {
    if (running.current) return
    const { api } = pageGlobals()
    const path = api?.getFilePath(file)
    if (!api || !path) return void appToast.error('获取文件路径失败，请重试')
    running.current = true
    setUploading(true)
    try {
      await readPicture(file)
      onUploaded((await api.doOssUpload({ name: file.name, path, type: file.type })).downloadUrl)
    } catch (error) {
      console.error('上传图标失败:', error)
      appToast.error(failureText(error, '上传图标失败'))
    } finally {
      running.current = false
      setUploading(false)
    }
  }

  return { uploading, upload }
}
