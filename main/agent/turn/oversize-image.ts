import { hasOverlongSide, LONGEST_IMAGE_SIDE, LONGEST_SIDE_AMONG_MANY } from '../../../common/image-size'
import type { HookAnswer } from '../../../platform/agent-sdk/types'
import { IMAGE_LIMITS } from '../../config/files/image-limits'
import type { ToolInput } from '../../permissions/checks/check-types'
import { blockWithReason } from '../../permissions/modes/explore-rules'
import { openJudgedFile } from '../../store/path-containment'
import type { TurnHost } from './turn-host'

const IMAGE_FILE = /\.(?:png|jpe?g|gif|webp|bmp|tiff)$/i

/**
 * The API refuses a conversation with a too large picture, so a smaller copy is read in its place. The path is where the
 * file lay when the call was checked; a missing file has none.
 */
export async function redirectOversizeImage(
  host: TurnHost,
  input: ToolInput,
  path: string | undefined,
): Promise<HookAnswer | undefined> {
  if (path === undefined || typeof input.file_path !== 'string' || !IMAGE_FILE.test(input.file_path)) return undefined
  try {
    const { size, bytes } = await openJudgedFile(path, async file => {
      const { size } = await file.stat()
      return { size, bytes: size > IMAGE_LIMITS.MAX_RAW_SIZE ? undefined : await file.readFile() }
    })
    const isHeavy = bytes === undefined
    if (bytes && !hasOverlongSide(bytes, LONGEST_SIDE_AMONG_MANY)) return undefined
    const megabytes = (size / 1024 / 1024).toFixed(1)
    host.debug(`Image ${path} is ${megabytes}MB, attempting resize...`)
    const smallerCopy = await host.config.onImageResize?.(path, IMAGE_LIMITS.MAX_RAW_SIZE)
    if (!smallerCopy) {
      // Until there are many, it can be read as it is.
      if (bytes && !hasOverlongSide(bytes)) return undefined
      return blockWithReason(
        isHeavy
          ? `Image too large (${megabytes}MB). The API limit is 5MB base64 (~3.5MB raw). Use a smaller or compressed version.`
          : `Image too large. The API limit is ${LONGEST_IMAGE_SIDE} pixels a side. Use a smaller version.`,
      )
    }
    host.debug(`Image resized, redirecting Read to: ${smallerCopy}`)
    const updatedInput = { ...input, file_path: smallerCopy }
    return { continue: true, hookSpecificOutput: { hookEventName: 'PreToolUse', updatedInput } }
  } catch (error) {
    const isMissing = error instanceof Error && 'code' in error && error.code === 'ENOENT'
    if (!isMissing) host.debug(`Image size check failed for ${path}: ${error}`)
    return undefined
  }
}
