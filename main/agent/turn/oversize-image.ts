import { readFile, stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { hasOverlongSide, LONGEST_IMAGE_SIDE, LONGEST_SIDE_AMONG_MANY } from '../../../common/image-size'
import { placeInRoom } from '../../../platform/agent-program/room'
import type { HookAnswer, Room } from '../../../platform/agent-sdk/types'
import { IMAGE_LIMITS } from '../../config/files/image-limits'
import type { ToolInput } from '../../permissions/checks/check-types'
import { blockWithReason } from '../../permissions/modes/explore-rules'
import type { TurnHost } from './turn-host'

const IMAGE_FILE = /\.(?:png|jpe?g|gif|webp|bmp|tiff)$/i

/** The API refuses a conversation with a too large picture, so a smaller copy is read in its place. */
export async function redirectOversizeImage(
  host: TurnHost,
  input: ToolInput,
  { toolCwd, room }: { toolCwd: string; room?: Room },
): Promise<HookAnswer | undefined> {
  if (typeof input.file_path !== 'string' || !IMAGE_FILE.test(input.file_path)) return undefined
  const path = placeInRoom(resolve(toolCwd, input.file_path), room)
  try {
    const info = await stat(path)
    const { size } = info
    const isHeavy = size > IMAGE_LIMITS.MAX_RAW_SIZE
    const bytes = info.isFile() && !isHeavy ? await readFile(path) : undefined
    if (!info.isFile() || (bytes && !hasOverlongSide(bytes, LONGEST_SIDE_AMONG_MANY))) return undefined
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
