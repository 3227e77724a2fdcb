/** A picture file as a data address. Its type is only the file's ending, so it is tried out. */
export async function readPicture(file: File): Promise<string> {
  const address = await new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(file)
  })
  const picture = new Image()
  picture.src = address
  await picture.decode().catch(() => {
    throw new Error('无法读取这张图片，文件可能已损坏')
  })
  return address
}
