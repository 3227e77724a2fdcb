import type {
  DigitalHumanTemplateSummary,
  TemplateInstantiationResult,
} from '../../../common/digital-humans/role-template'
import { digitalHumanTemplate } from '../../../common/ipc/channels/digital-human'
import { pageGlobals } from '../bridge/bridge'
import { call } from '../bridge/call'
import { TransportFailure } from '../cloud/http'
import { addWorkspace, createDigitalHumanInstance } from '../cloud/partners'
import { type CutOffWork, sayIfCutOff } from '../feedback/cut-off-work'
import { workSpaceStore } from '../stores/workspace-store'
import { bindTemplateAppsToWorkspace, waitForWorkspaceAppBindings } from './app-bindings'
import { createPartnerFolder, readCreatedWorkspaceCode } from './create-partner'
import { type PartnerInstallStep, type ReportStep, runInstallStep } from './install-steps'
import { reloadPartners } from './prepare-partner'
import { buildDigitalHumanInstancePayload } from './template-payloads'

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
  /** After a failure it is kept only until the cloud lists the partner. */
  wkpCode?: string
  /** A partner from a template keeps the name of its first try. */
  name?: string
  /** What the template has put into it. */
  installed?: TemplateInstantiationResult
  /** After a failure, for a user who doesn't try again at once. */
  unfinished?: CutOffWork
}

/** What a page needs to go on with a partner whose installation broke off, also after a restart. */
export interface UnfinishedInstall {
  /** What the page finds the template by. */
  source: string
  plan: PartnerInstall
  made: MadePartner
}

/** The package that gives the partner its role. */
export interface TemplateInstall {
  summary: DigitalHumanTemplateSummary
  /** The page that can go on with the installation, and what it finds the template by. */
  origin: { path: string; source: string }
  /** For a package from the store: where it was fetched. */
  bundleUrl?: string
  requiredAppCodes: string[]
  /** The role's picture, where it is another than the workspace's. */
  avatarUrl?: string
  /** Fails when the cloud skips an app that it was not asked for. */
  refuseUnknownSkips?: boolean
  /** What to do about bindings that the cloud is slow to show. */
  lateBindingsAdvice?: string
  report: ReportStep<PartnerInstallStep>
}

/**
 * Makes a partner and returns its code, or goes on where the last try has failed. Nothing is rolled back: every step
 * after the first can be done twice.
 */
export async function installPartner(
  plan: PartnerInstall,
  made: MadePartner,
  template?: TemplateInstall,
): Promise<string> {
  if (template) return installFromTemplate(plan, made, template)
  made.wkpCode ??= await makeWorkspace(plan, made, '创建文件夹失败')
  // Asked a second time, the cloud changes the partner. So name and picture may be others than in the last try.
  await makeInstance(made.wkpCode, plan)
  // The main process learns of the partner and its folder from this list.
  await reloadPartners()
  return made.wkpCode
}

async function installFromTemplate(wish: PartnerInstall, made: MadePartner, template: TemplateInstall) {
  made.name ??= wish.name
  const plan = { ...wish, name: made.name }
  const describe = () => describeUnfinished(plan, made, template.origin)
  made.unfinished = undefined
  const leavesHalf = () => Boolean(made.workspaceAsked)
  try {
    return await sayIfCutOff(describe, noteAgain => carryOutSteps(plan, made, template, noteAgain), leavesHalf)
  } catch (failure) {
    if (leavesHalf()) {
      made.unfinished = describe()
      leaveToList(made).catch(() => {})
    }
    throw failure
  }
}

/**
 * What was made can be used and deleted, so it belongs into the list. From then on the next try finds it there by its
 * folder, or makes another one when the user has deleted it.
 */
async function leaveToList(made: MadePartner) {
  if (await findPartnerIn(made.folderName)) made.wkpCode = undefined
}

/** What the user is told of a partner whose installation broke off. */
export const unfinishedText = (name: string) => `数字伙伴「${name}」还没有安装完。`

const describeUnfinished = (
  plan: PartnerInstall,
  { name = plan.name, folderName, workspaceAsked }: MadePartner,
  { path, source }: TemplateInstall['origin'],
): CutOffWork => {
  const unfinished: UnfinishedInstall = { source, plan, made: { name, folderName, workspaceAsked } }
  return {
    text: unfinishedText(name),
    goOn: { label: '继续安装', path, state: { unfinished } },
  }
}

async function carryOutSteps(
  plan: PartnerInstall,
  made: MadePartner,
  template: TemplateInstall,
  noteAgain: () => void,
) {
  const { summary, bundleUrl, requiredAppCodes, report } = template
  const wkpCode = await runInstallStep('create-workspace', report, async () => {
    made.wkpCode ??= await makeWorkspace(plan, made, '创建工作空间目录失败', noteAgain)
    return made.wkpCode
  })
  await runInstallStep('bind-apps', report, () => bindTemplateAppsToWorkspace(wkpCode, requiredAppCodes, template))
  await runInstallStep('create-instance', report, () => makeInstance(wkpCode, plan, template))
  await runInstallStep('sync-apps', report, () =>
    waitForWorkspaceAppBindings(wkpCode, requiredAppCodes, template.lateBindingsAdvice),
  )
  made.installed = await runInstallStep('instantiate', report, () =>
    call(digitalHumanTemplate.instantiateLocal, {
      wkpCode,
      templatePath: summary.templatePath,
      ...(bundleUrl && { templateSource: 'store', bundlePath: bundleUrl, requiredAppCodes }),
    }),
  )
  await runInstallStep('finalize', report, async () => {
    await pageGlobals()
      .workspaceSessionApi?.ensureSessionWorkspace(wkpCode)
      .catch(() => {
        // The first conversation does it again.
      })
    await call(digitalHumanTemplate.getBuilderSnapshot, wkpCode)
    await reloadPartners()
  })
  return wkpCode
}

async function makeInstance(wkpCode: string, plan: PartnerInstall, template?: TemplateInstall) {
  const { code, msg } = await createDigitalHumanInstance(
    buildDigitalHumanInstancePayload({
      wkpCode,
      displayName: plan.name,
      description: plan.remark,
      avatar: template?.avatarUrl || plan.iconUrl,
      templateSummary: template?.summary,
      templateSource: template?.bundleUrl && 'store',
    }),
  )
  if (code !== 'success') throw new Error(msg || '创建数字人实例失败')
}

async function makeWorkspace(
  { name, remark, iconUrl }: PartnerInstall,
  made: MadePartner,
  folderFailure: string,
  noteAgain = () => {},
): Promise<string> {
  if (made.workspaceAsked) {
    const found = await findPartnerIn(made.folderName)
    if (found) return found
    // The request may still arrive, and two partners in one folder stop the sync of all.
    made.folderName = undefined
  }
  made.folderName ??= await createPartnerFolder(name, {
    missingRoot: '请先在用户设置中配置工作空间根目录',
    failed: folderFailure,
  })
  made.workspaceAsked = true
  noteAgain()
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
