import { TransportFailure } from '../cloud/http'
import { addWorkspace, createDigitalHumanInstance } from '../cloud/partners'
import { workSpaceStore } from '../stores/workspace-store'
import { createPartnerFolder, readCreatedWorkspaceCode } from './create-partner'
import { reloadPartners } from './prepare-partner'

/** The partner that is to be. */
export interface PartnerInstall {
  name: string
  remark: string
  iconUrl: string
}

/** What earlier tries have made. Whoever asks keeps it between them, so that a second try makes no second partner. */
export interface MadePartner {
  folderName?: string
  /** The cloud was asked for a workspace in this folder, and may have made it. */
  workspaceAsked?: boolean
  wkpCode?: string
}

/** Makes a partner and returns its code, or goes on where the last try has failed. */
export async function installPartner(plan: PartnerInstall, made: MadePartner): Promise<string> {
  made.wkpCode ??= await makeWorkspace(plan, made)
  // Asked a second time, the cloud changes the partner. So name and picture may be others than in the last try.
  const { code, msg } = await createDigitalHumanInstance({
    wkpCode: made.wkpCode,
    templateId: null,
    templateVersion: null,
    source: 0,
    displayName: plan.name,
    description: plan.remark || null,
    avatar: plan.iconUrl || null,
    roleSnapshot: null,
    capabilitySummary: null,
  })
  if (code !== 'success') throw new Error(msg || '创建数字人实例失败')
  // The main process learns of the partner and its folder from this list.
  await reloadPartners()
  return made.wkpCode
}

async function makeWorkspace({ name, remark, iconUrl }: PartnerInstall, made: MadePartner): Promise<string> {
  if (made.workspaceAsked) {
    const found = await findPartnerIn(made.folderName)
    if (found) return found
    // The request may still arrive, and two partners in one folder stop the sync of all.
    made.folderName = undefined
  }
  made.folderName ??= await createPartnerFolder(name, {
    missingRoot: '请先在用户设置中配置工作空间根目录',
    failed: '创建文件夹失败',
  })
  made.workspaceAsked = true
  const request = addWorkspace({ name, icon: iconUrl, remark: remark || undefined, path: made.folderName })
  const reply = await request.catch(failure => {
    // After a refusal nothing was made, and the folder can serve again.
    made.workspaceAsked = failure instanceof TransportFailure
    throw failure
  })
  const wkpCode = readCreatedWorkspaceCode(reply) || (await findPartnerIn(made.folderName))
  if (!wkpCode) throw new Error('创建成功但未能读取数字伙伴工作空间编码')
  return wkpCode
}

/** Names are not unique, folders are. */
async function findPartnerIn(folderName: string | undefined): Promise<string | undefined> {
  await reloadPartners()
  return workSpaceStore.state.workspaceItems.find(({ ownerDir }) => ownerDir === folderName)?.wkpCode
}
