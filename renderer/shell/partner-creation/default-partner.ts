/*
 * Gives the signed-in user a first partner, or prepares the first one that is already listed. The
 * sequence for a new one is folder, workspace, instance, runtime, and each step needs what the
 * previous ones returned or made. The sequence works on injected steps; `provision` supplies the
 * real ones, backed by the cloud calls and the workspace store. The exported function wraps it so
 * that concurrent callers can't start two creations.
 */
import { addWorkspace, createDigitalHumanInstance } from '../cloud/partners'
import { DEFAULT_WORKSPACE_ICON_URL } from '../preset-icons'
import { type WorkspaceItem, workSpaceStore } from '../stores/workspace-store'
import { createPartnerFolder, readCreatedWorkspaceCode } from './create-partner'
import { prepareRuntime, reloadPartners } from './prepare-partner'

export const DEFAULT_DIGITAL_HUMAN_NAME = '我的数字伙伴'

export interface ProvisioningResult {
  /** Whether the partner was made now. */
  created: boolean
  wkpCode: string
}

export interface ProvisioningSteps {
  /**
   * With `force` the list must be fetched anew: it decides whether a failed creation has succeeded
   * after all.
   */
  listPartners(force?: boolean): Promise<readonly Pick<WorkspaceItem, 'wkpCode'>[]>
  /** Returns the folder's name. */
  createFolder(name: string): Promise<string>
  /** Returns the workspace's code. */
  createWorkspace(name: string, folderName: string): Promise<string>
  createInstance(wkpCode: string, displayName: string): Promise<void>
  prepareRuntime(wkpCode: string, context: { created: boolean }): Promise<void>
}

/** Gives a user without any partner a first one, and prepares the first of all others. */
export async function provisionDefaultDigitalHuman(steps: ProvisioningSteps): Promise<ProvisioningResult> {
  // Codes are trimmed first, so an entry with a blank code doesn't count as a partner.
  const existing = (await steps.listPartners()).map(({ wkpCode }) => wkpCode.trim()).find(Boolean)
  if (existing) {
    await steps.prepareRuntime(existing, { created: false })
    return { created: false, wkpCode: existing }
  }
  const folderName = await steps.createFolder(DEFAULT_DIGITAL_HUMAN_NAME)
  const wkpCode = (await steps.createWorkspace(DEFAULT_DIGITAL_HUMAN_NAME, folderName)).trim()
  if (!wkpCode) throw new Error('创建默认数字伙伴后未返回工作空间编号')
  try {
    await steps.createInstance(wkpCode, DEFAULT_DIGITAL_HUMAN_NAME)
  } catch (error) {
    // The cloud may have made it and only its answer was lost.
    const partners = await steps.listPartners(true).catch(() => [])
    // If the forced list fails as well, it counts as empty, and the caller gets the error of the
    // creation rather than that of the list.
    if (!partners.some(partner => partner.wkpCode === wkpCode)) throw error
  }
  await steps.prepareRuntime(wkpCode, { created: true })
  return { created: true, wkpCode }
}

/** Calls during a run share it; one after a failure tries again. */
export function createDefaultDigitalHumanEnsurer<T>(run: () => Promise<T>): () => Promise<T> {
  let pending: Promise<T> | undefined
  return () => {
    // Cleared after success as well as failure, so the result isn't cached: a later call runs
    // again and finds the partner in the list. Callers get the promise that `finally` returns, so
    // the slot is free by the time they go on.
    pending ??= run().finally(() => {
      pending = undefined
    })
    return pending
  }
}

const provision = () =>
  provisionDefaultDigitalHuman({
    async listPartners(force) {
      await (force ? reloadPartners() : workSpaceStore.ensureFresh())
      return workSpaceStore.state.workspaceItems
    },
    createFolder: name =>
      createPartnerFolder(name, {
        missingRoot: '缺少工作空间根目录，无法创建默认数字伙伴',
        failed: '创建默认数字伙伴目录失败',
      }),
    async createWorkspace(name, path) {
      const reply = await addWorkspace({ name, path, icon: DEFAULT_WORKSPACE_ICON_URL }, { efficient: false })
      if (reply.code !== 'success') throw new Error(reply.msg || '创建默认数字伙伴工作空间失败')
      // Empty when the reply names no code; `provisionDefaultDigitalHuman` turns that into an
      // error.
      return readCreatedWorkspaceCode(reply)
    },
    async createInstance(wkpCode, displayName) {
      const { code, msg } = await createDigitalHumanInstance({
        wkpCode,
        source: 0,
        displayName,
        description: null,
        avatar: DEFAULT_WORKSPACE_ICON_URL,
        roleSnapshot: null,
        capabilitySummary: null,
      })
      if (code !== 'success') throw new Error(msg || '创建默认数字伙伴失败')
    },
    prepareRuntime,
  })

/** Makes sure that the signed-in user has a partner. */
export const ensureDefaultDigitalHuman = createDefaultDigitalHumanEnsurer(provision)
