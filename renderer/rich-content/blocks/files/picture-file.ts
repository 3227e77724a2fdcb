export interface PictureFile {
  /** The picture as a data address. */
  url: string
  /** Width by height, where the file says it. */
  ratio?: number
}

/** Fails for a file that is no picture. */
export const readPicture = (read: (path: string) => Promise<string>) => async (path: string) => {
  const url = await read(path)
  return { url, ratio: await detectImageRatio(url) } satisfies PictureFile
}

const detectImageRatio = (url: string) =>
  new Promise<number | undefined>((resolve, reject) => {
    const picture = new Image()
    picture.onload = () => resolve(picture.naturalWidth / picture.naturalHeight || undefined)
    picture.onerror = () => reject(new Error('This file is no picture.'))
    picture.src = url
  })
