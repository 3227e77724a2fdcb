/*
 * Offers image generation to the model as a tool on an in-process server, for turns that have it
 * selected. A call normalizes its arguments, asks the configured provider for images, writes them
 * to a new folder of the session, registers that folder's files as outputs and presents them. The
 * order matters: registration reads the files from disk, and presentation uses the names that
 * registration returns. Failures along the way are turned into short texts for the user, with the
 * original error kept as the cause.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import {
  normalizeOfficialToolSlugs,
  OFFICIAL_IMAGE_GENERATION_AI_GUIDANCE,
  OFFICIAL_IMAGE_GENERATION_SERVER_KEY,
  OFFICIAL_IMAGE_GENERATION_SLUG,
  OFFICIAL_IMAGE_GENERATION_TOOL_NAME,
} from '../../../common/official-tools'
import { createToolServer, tool } from '../../../platform/agent-sdk'
import type { InProcessServerConfig } from '../../../platform/agent-sdk/in-process-server'
import { resolveAgentSessionFolders } from '../../config/sessions/agent-session-folders'
import { log } from '../../logging/product-log'
import { getSessionScopedToolCallbacks } from '../session-server/session-tool-callbacks'
import { failureReason } from '../tool-result'
import { getWorkspaceToolCallbacks, type WorkspaceToolContext } from '../workspace-server/workspace-tool-callbacks'
import {
  type ImageGenerationInput,
  normalizeOfficialImageGenerationArgs,
  OfficialImageGenerateSchema,
} from './image-input'
import { type GeneratedImage, IMAGE_FAILURES, OfficialImageGenerationError } from './image-provider'
import { resolveOfficialImageGenerationProvider } from './resolve-image-provider'

const LOG_PREFIX = '[official-image-generation]'

/**
 * The model reads this. It is told not to call present_files because a successful call has already
 * presented the files.
 */
const TOOL_DESCRIPTION = [
  'Generate images from a text prompt using the product-provided image generation provider.',
  'Call this only when the user asks to create, generate, or render a new image in the current turn.',
  OFFICIAL_IMAGE_GENERATION_AI_GUIDANCE,
  'The tool registers generated images as final Workspace artifacts and media previews.',
  'Do not call present_files again after this tool succeeds.',
  'After a successful call, answer naturally and do not paste raw JSON, file paths, or image-preview code blocks.',
].join(' ')

export interface ImageToolContext extends WorkspaceToolContext {
  /** Under which the session's folders are kept. */
  runtimeWorkspaceId: string
}

/** The image tool's server, for the `mcpServers` of a turn whose message has the tool switched on. */
export function getOfficialImageGenerationMcpServers(
  context: ImageToolContext,
  selectedSlugs?: readonly unknown[],
): Record<string, InProcessServerConfig> {
  const isSelected = normalizeOfficialToolSlugs(selectedSlugs).includes(OFFICIAL_IMAGE_GENERATION_SLUG)
  // Without a server the model doesn't see the tool at all.
  if (!isSelected) return {}
  const generate = tool(
    OFFICIAL_IMAGE_GENERATION_TOOL_NAME,
    TOOL_DESCRIPTION,
    OfficialImageGenerateSchema,
    async args => {
      // An error thrown here becomes the tool's error result, with its message as the text.
      const files = await runOfficialImageGeneration(context, args)
      const result = {
        message: '图片已生成并可在工作区查看。最终回复只需用一句自然语言简洁确认结果。',
        presented: true,
        files: files.map(({ artifactId, displayName }) => ({ artifactId, displayName })),
      }
      return { content: [{ type: 'text', text: JSON.stringify(result, null, 2) }] }
    },
  )
  const name = OFFICIAL_IMAGE_GENERATION_SERVER_KEY
  return { [name]: createToolServer({ name, version: '1.0.0', tools: [generate] }) }
}

/** Makes the images, keeps them in the session's outputs and shows them to the user as the turn's results. */
async function runOfficialImageGeneration(context: ImageToolContext, args: unknown) {
  // Parsed again because the tool's schema lets unknown fields pass: here `count` is checked and
  // stands in for a missing `n`.
  const input = normalizeOfficialImageGenerationArgs(args)
  const images = await generateImages(input)

  // The time and eight random hex digits keep calls apart, even within one millisecond. The id
  // names the folder, its files and the registration.
  const generationId = `${Date.now().toString(36)}-${randomUUID().slice(0, 8)}`
  // `workspaceId` comes after the spread so that the runtime workspace replaces the one in the
  // context.
  const { outputsFolderPath } = resolveAgentSessionFolders({ ...context, workspaceId: context.runtimeWorkspaceId })
  const folder = resolve(outputsFolderPath, 'images', generationId)
  await mkdir(folder, { recursive: true })
  try {
    for (const [index, { data, extension }] of images.entries()) {
      // Numbered from 1 in the provider's order. The names carry the id too, since they are later
      // used without their folder.
      await writeFile(join(folder, `${generationId}-${index + 1}.${extension}`), data)
    }
  } catch (cause) {
    throw new Error('图片已生成但保存失败，请重试。', { cause })
  }

  // The files stay on disk when this fails; only their registration or presentation is missing.
  try {
    return await presentImages(context, { folder, generationId, count: images.length })
  } catch (cause) {
    const { sessionId, workspaceId } = context
    const message = failureReason(cause)
    log.error(`${LOG_PREFIX} artifact registration failed`, { sessionId, workspaceId, message })
    throw new Error('图片已生成但产物登记失败，请重试。', { cause })
  }
}

async function generateImages(input: ImageGenerationInput): Promise<GeneratedImage[]> {
  // Outside the try, so the error about an unavailable provider reaches the user unchanged and
  // isn't logged as a failed request.
  const provider = resolveOfficialImageGenerationProvider()
  try {
    return (await provider.generate(input)).images
  } catch (cause) {
    // Timeouts, network errors and the like have messages that aren't meant for the user, so they
    // get the general text.
    if (!(cause instanceof OfficialImageGenerationError)) throw new Error(IMAGE_FAILURES.failed, { cause })
    const { provider: name, status, requestId } = cause
    // The request id is logged because the user's message doesn't contain it.
    log.error(`${LOG_PREFIX} provider request failed`, { provider: name, status, requestId })
    throw cause
  }
}

async function presentImages(
  context: ImageToolContext,
  { folder, generationId, count }: { folder: string; generationId: string; count: number },
) {
  const applyExecutionOutputs = getSessionScopedToolCallbacks(context.sessionId)?.applyExecutionOutputsFn
  const presentFiles = getWorkspaceToolCallbacks()?.presentFiles
  // Both are checked before anything is registered, so no outputs are registered that could not be
  // presented.
  if (!applyExecutionOutputs || !presentFiles) throw new Error('Workspace Content Runtime is unavailable')
  const operationId = `official-image-generation:${generationId}`
  const outputs = await applyExecutionOutputs({ operationId, stagingOutputsPath: folder })
  // Absolute paths are taken only from folders that the session was given as sources of its results.
  const paths = outputs.map(({ displayName }) => displayName).filter(Boolean)
  // Outputs without a name were dropped above and so count as missing. With two images and one
  // name the call fails rather than showing half of the result.
  if (paths.length !== count) throw new Error('Generated images were not fully registered')
  const { files } = await presentFiles(context, { paths })
  if (files.length !== count) throw new Error('Generated image artifacts were not fully presented')
  return files
}
