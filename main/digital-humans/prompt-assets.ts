import { sha256 } from '../../platform/sha256'
import type { FileAsset, FileAssetService } from '../store/file-assets/file-asset-service'

export type PromptKind = 'system' | 'role'

/** Where the prompt lies in the storage area "content", and what a policy calls it. */
export const promptRef = (digitalHumanId: string, kind: PromptKind): string => `prompts/${digitalHumanId}/${kind}.md`

/** 16 digits that stand for a text in logs, and that change with it. */
export const promptContentHash = (text: string): string => sha256(text).slice(0, 16)

export function normalizePromptAssetContent(text: string): string {
  return text.replaceAll('\r\n', '\n').replace(/\n$/, '')
}

/** A digital human's prompt, which may be empty. Fails when its file is unregistered, missing or changed. */
export function readPromptAsset(files: FileAssetService, digitalHumanId: string, kind: PromptKind): string {
  const asset = findPromptAsset(files, digitalHumanId, kind)
  if (!asset) throw new Error(`Required ${kind} prompt asset is not registered: ${digitalHumanId}`)
  return normalizePromptAssetContent(Buffer.from(files.read(asset.id)).toString('utf8'))
}

/** Stores the prompt. One that is there already is rewritten under its id, since policies refer to it. */
export function writePromptAsset(
  files: FileAssetService,
  digitalHumanId: string,
  kind: PromptKind,
  content: string,
): FileAsset {
  const text = normalizePromptAssetContent(content)
  return files.write({
    storageArea: 'content',
    relativePath: promptRef(digitalHumanId, kind),
    mimeType: 'text/markdown',
    data: text && `${text}\n`,
    replace: true,
  })
}

/** The prompt's file, made from the given text when there is none yet. */
export function ensurePromptAsset(
  files: FileAssetService,
  digitalHumanId: string,
  kind: PromptKind,
  initialContent: string,
): FileAsset {
  const asset = findPromptAsset(files, digitalHumanId, kind)
  if (!asset) return writePromptAsset(files, digitalHumanId, kind, initialContent.trim())
  if (asset.status !== 'available') throw new Error(`Required runtime prompt asset is not available: ${asset.id}`)
  return asset
}

const findPromptAsset = (files: FileAssetService, digitalHumanId: string, kind: PromptKind) =>
  files.findByPath('content', promptRef(digitalHumanId, kind))
