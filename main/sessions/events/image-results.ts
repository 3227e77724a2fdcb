import { collectImageGenerationResult } from '../../tools/official/image-result'
import { parseMcpToolName } from './tool-names'

const IMAGE_TOOL = 'official_image_generate'
const IMAGE_SERVER = 'official-image-generation'

/** Takes the place of the image tool's result, which the pages show as pictures. Nothing when it made none. */
export function describeGeneratedImages(toolName: string, result: unknown): string | undefined {
  const { server, tool } = parseMcpToolName(toolName) ?? { server: IMAGE_SERVER, tool: toolName }
  if (server !== IMAGE_SERVER || tool !== IMAGE_TOOL) return undefined
  const found = { imagePaths: [] }
  collectImageGenerationResult(result, found)
  const { length: count } = found.imagePaths
  if (count === 0) return undefined
  return count === 1 ? '图片已生成，已登记为工作区产物。' : `${count} 张图片已生成，已登记为工作区产物。`
}
