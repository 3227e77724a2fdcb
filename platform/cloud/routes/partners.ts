/*
 * Answers requests about partners and the apps bound to them. `Partners` keeps the partners and
 * `Apps` the bindings, and the handlers here join the two. Before a binding changes, the partner
 * is looked up under the signed-in account, because `bind` and `unbind` take the workspace code as
 * given.
 */
import { z } from 'zod'
import {
  addAppToWorkspace,
  addWorkspace,
  batchAddAppToWorkspace,
  createInstance,
  deleteInstance,
  moveWorkspaceApp,
  partnerList,
  updateInstance,
} from '../../../common/cloud/partners'
import type { Apps } from '../records/apps'
import type { Partners } from '../records/partners'
import { code, pageFields, pageOf, type Route, route } from '../route'

const name = z.string().trim().min(1)
const search = z.string().optional()

const RoleSnapshot = z.object({
  title: z.string(),
  goal: z.string(),
  positioning: z.string(),
  duties: z.array(z.string()),
})

export const CapabilitySummary = z.object({
  appCount: z.number(),
  agentCount: z.number(),
  scheduleCount: z.number(),
  hasKnowledgePack: z.boolean(),
})

/**
 * Zod drops keys that are not named here, so they do not reach the JSON that `createInstance`
 * stores.
 */
const Instance = z.object({
  wkpCode: code,
  templateId: z.string().nullish(),
  templateVersion: z.string().nullish(),
  source: z.number(),
  displayName: name,
  description: z.string().nullable(),
  avatar: z.string().nullable(),
  roleSnapshot: RoleSnapshot.nullable(),
  capabilitySummary: CapabilitySummary.nullable(),
})

const Workspace = z.object({ name, icon: z.string(), remark: z.string().optional(), path: z.string().trim().min(1) })
const Changes = z.object({ code, name, description: z.string().nullable(), avatar: z.string() })
/**
 * An empty target means that the app is only taken away from the source.
 */
const Move = z.object({ appCode: code, sourceWkpCode: code, targetWkpCode: z.string().trim().default('') })

export const partnerRoutes = (partners: Partners, apps: Apps): Route[] => [
  route(
    partnerList,
    z.object({ ...pageFields, search, status: z.number().optional() }),
    ({ pageNo, pageSize, search }, account) => {
      // Paged first, so apps are attached only to the rows that are sent. A partner without apps
      // gets an empty list.
      const { data, totalCount } = pageOf(partners.list(account, search), pageNo, pageSize)
      const appsOf = apps.byPartner(account)
      return { data: data.map(row => ({ ...row, appInstanceList: appsOf.get(row.wkpCode) ?? [] })), totalCount }
    },
  ),
  route(createInstance, Instance, (payload, account) => partners.createInstance(account, payload)),
  route(updateInstance, Changes, (changes, account) => {
    partners.update(account, changes)
    return null
  }),
  route(deleteInstance, z.object({ code }), ({ code }, account) => {
    partners.delete(account, code)
    return null
  }),

  route(addWorkspace, Workspace, (workspace, account) => ({ wkpCode: partners.addWorkspace(account, workspace) })),
  route(addAppToWorkspace, z.object({ appCode: code, wkpCode: code }), ({ appCode, wkpCode }, account) => {
    // `get` refuses a partner that the account does not have, before anything is bound.
    apps.bind(account, partners.get(account, wkpCode).wkpCode, [appCode])
    return null
  }),
  route(
    batchAddAppToWorkspace,
    z.object({ wkpCode: code, appCodeList: z.array(code) }),
    ({ wkpCode, appCodeList }, account) => ({
      skippedAppCodes: apps.bind(account, partners.get(account, wkpCode).wkpCode, appCodeList),
    }),
  ),
  route(moveWorkspaceApp, Move, ({ appCode, sourceWkpCode, targetWkpCode }, account) => {
    const source = partners.get(account, sourceWkpCode)
    // Without this, `bind` would find the app bound already and `unbind` would then remove it from
    // the partner that should keep it.
    if (targetWkpCode === sourceWkpCode) return null
    // Bound to the target before it leaves the source, so a refusal here leaves the app where it
    // was.
    if (targetWkpCode) apps.bind(account, partners.get(account, targetWkpCode).wkpCode, [appCode])
    apps.unbind(source.wkpCode, appCode)
    return null
  }),
]
