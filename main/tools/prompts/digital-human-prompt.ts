/*
 * Puts together the system prompt of a digital human from the fixed platform kernel, the user's
 * preferences and the owner's text. The kernel depends on the tools of the turn, the owner's part
 * on whether there is any text.
 */
import { createLogger } from '../../logging/debug-logger'
import { finalFilesRule } from './final-files'
import { fillPlaceholders, joinSections } from './prompt-text'
import runtimeAssetsIntroduction from './text/digital-human-assets.md'
import platformKernel from './text/digital-human-kernel.md'

const log = createLogger('digital-human:prompt')

interface DigitalHumanPromptOptions {
  offeredTools: ReadonlySet<string>
  /** The section about the user. */
  preferences?: string
  /**
   * Blank text counts as none, and then the introduction and the tags around it are left out too.
   */
  runtimePromptAssets?: string
}

/** The whole system prompt of a digital human: fixed rules first, then what its owner wrote. */
export function getDigitalHumanSystemPrompt({
  offeredTools,
  preferences,
  runtimePromptAssets,
}: DigitalHumanPromptOptions): string {
  const kernel = getDigitalHumanPlatformKernel(offeredTools)
  const assets = formatDigitalHumanRuntimeAssets(runtimePromptAssets)
  // Only lengths and a flag are logged, not the wording.
  log.info('assemble-complete', {
    preset: 'runtime',
    platformKernelChars: kernel.length,
    runtimeAssetChars: assets.length,
    hasRuntimeAssets: Boolean(runtimePromptAssets?.trim()),
  })
  // joinSections drops absent or empty parts, so they leave no gap.
  return joinSections([kernel, preferences, assets])
}

/**
 * The kernel must not ask for `present_files` in a turn that lacks it.
 */
export const getDigitalHumanPlatformKernel = (offeredTools: ReadonlySet<string>): string =>
  fillPlaceholders(platformKernel, { FINAL_FILES_RULE: finalFilesRule(offeredTools.has('present_files')) }).trim()

export const formatDigitalHumanRuntimeAssets = (runtimePromptAssets = ''): string =>
  runtimePromptAssets.trim()
    ? `${runtimeAssetsIntroduction.trim()}\n\n<digital_human_runtime_assets>\n${runtimePromptAssets.trim()}\n</digital_human_runtime_assets>`
    : ''
