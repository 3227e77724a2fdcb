import { readFileSync } from 'node:fs'
import { sha256 } from '../../platform/sha256'
import type { FileAsset, FileAssetService } from '../store/file-assets/file-asset-service'
import { BUILDER_DRAFT_PROMPTS, DEFAULT_PROMPTS } from './runtime/role-defaults'

export type PromptKind = 'system' | 'role'

/** Where the prompt lies in the storage area "content", and what a policy calls it. */
export const promptRef = (digitalHumanId: string, kind: PromptKind): string => `prompts/${digitalHumanId}/${kind}.md`

/** 16 digits that stand for a text in logs, and that change with it. */
export const promptContentHash = (text: string): string => sha256(text).slice(0, 16)

export function normalizePromptAssetContent(text: string): string {
  return text.replaceAll('\r\n', '\n').replace(/\n$/, '')
}

/** A digital human's prompt, which may be empty. Fails when its file is lost or changed and can't be restored. */
export function readPromptAsset(files: FileAssetService, digitalHumanId: string, kind: PromptKind): string {
  const asset = findPromptAsset(files, digitalHumanId, kind)
  if (!asset) throw new Error(`Required ${kind} prompt asset is not registered: ${digitalHumanId}`)
  const { text, isIntact } = readOrRestore(files, asset)
  if (!isIntact) throw new Error(`数字伙伴的 ${kind}.md 已丢失或被改动，请在角色设置中重新保存。`)
  return text
}

/** For whoever edits the prompt: what its file holds, also when that is not what was saved, or nothing. */
export function peekPromptAsset(files: FileAssetService, digitalHumanId: string, kind: PromptKind): string {
  const asset = findPromptAsset(files, digitalHumanId, kind)
  return asset ? readOrRestore(files, asset).text : ''
}

function readOrRestore(files: FileAssetService, asset: FileAsset): { text: string; isIntact: boolean } {
  const held = readIfThere(asset.absolutePath)
  const builtIn = ['', ...Object.values(DEFAULT_PROMPTS), BUILDER_DRAFT_PROMPTS.system].map(toStoredForm)
  const saved = [held, ...builtIn].find(text => text !== undefined && sha256(text) === asset.sha256)
  if (saved !== undefined && (saved !== held || asset.status !== 'available')) store(files, asset.relativePath, saved)
  return { text: normalizePromptAssetContent(saved ?? held ?? ''), isIntact: saved !== undefined }
}

function readIfThere(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return undefined
  }
}

/** Stores the prompt. One that is there already is rewritten under its id, since policies refer to it. */
export function writePromptAsset(
  files: FileAssetService,
  digitalHumanId: string,
  kind: PromptKind,
  content: string,
): FileAsset {
  return store(files, promptRef(digitalHumanId, kind), toStoredForm(content))
}

function toStoredForm(content: string): string {
  const text = normalizePromptAssetContent(content)
  return text && `${text}\n`
}

const store = (files: FileAssetService, relativePath: string, data: string): FileAsset =>
  files.write({ storageArea: 'content', relativePath, mimeType: 'text/markdown', data, replace: true })

/** The prompt's file, made from the given text when there is none yet. */
export function ensurePromptAsset(
  files: FileAssetService,
  digitalHumanId: string,
  kind: PromptKind,
  initialContent: string,
): FileAsset {
  return (
    findPromptAsset(files, digitalHumanId, kind) ?? writePromptAsset(files, digitalHumanId, kind, initialContent.trim())
  )
}

const findPromptAsset = (files: FileAssetService, digitalHumanId: string, kind: PromptKind) =>
  files.findByPath('content', promptRef(digitalHumanId, kind))
