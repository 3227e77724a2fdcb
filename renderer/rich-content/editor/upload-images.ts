import { pageGlobals } from '../../shell/bridge/bridge'

export interface UploadedImage {
  title: string
  url: string
  alt: string
}

/** Sends pictures to the cloud's public storage, all or none. */
export function uploadImages(files: readonly File[]): Promise<UploadedImage[]> {
  const { api } = pageGlobals()
  return Promise.all(
    files.map(async file => {
      const path = api?.getFilePath(file)
      if (!api || !path) throw new Error(`"${file.name}" has no file on disk`)
      const { downloadUrl } = await api.doOssUpload({ name: file.name, path, type: file.type })
      return { title: file.name, url: downloadUrl, alt: file.name }
    }),
  )
}

/** The pictures as Markdown, each in a paragraph of its own. */
export const imageReferences = (images: readonly UploadedImage[]) =>
  images
    .map(({ title, url, alt }) => {
      const address = url.replace(/[\s()]/g, sign => `%${sign.charCodeAt(0).toString(16)}`)
      return `![${alt.replace(/[\\[\]]/g, '\\$&')}](${address} "${title.replace(/[\\"]/g, '\\$&')}")`
    })
    .join('\n\n')
