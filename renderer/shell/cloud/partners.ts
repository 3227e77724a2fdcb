import type { CloudPage, CloudResponse } from '../../../common/cloud/endpoint'
import {
  createInstance,
  type DigitalHumanInstancePayload,
  deleteInstance,
  type NewWorkspace,
  type PartnerChanges,
  type PartnerListRequest,
  partnerList,
  updateInstance,
  addWorkspace as workspaceAddition,
} from '../../../common/cloud/partners'
import { ask, getResponsePayload } from './http'
import { normalizeWorkspaceItem, type WorkspaceItem } from './partner-records'
import { readArray } from './read-fields'
import { readWholeList } from './whole-list'

/** Only partners that are switched on, unless a status is given. */
export async function getWorkspaceList(query: PartnerListRequest): Promise<CloudResponse<CloudPage<WorkspaceItem>>> {
  const reply = await ask(partnerList, { status: 1, ...query })
  const payload = getResponsePayload(reply)
  const page = payload && {
    ...payload,
    data: readArray(payload.data)
      .map(normalizeWorkspaceItem)
      .filter(({ wkpCode }) => wkpCode),
  }
  return { ...reply, result: page, data: page }
}

/** Every partner of the account. */
export const getAllWorkspaceList = (search?: string) =>
  readWholeList(page => getWorkspaceList({ ...page, search }), '获取数字伙伴列表失败')

/** The first half of a new partner; `createDigitalHumanInstance` is the second. */
export const addWorkspace = (workspace: NewWorkspace, options = { efficient: true }) =>
  ask(workspaceAddition, workspace, options)

export const createDigitalHumanInstance = (instance: DigitalHumanInstancePayload) => ask(createInstance, instance)

export const updateDigitalHumanInstance = (changes: PartnerChanges) => ask(updateInstance, changes, { efficient: true })

/** Takes the instance's own code. Its workspace and the apps bound to it go too. */
export const deleteDigitalHumanInstance = (code: string) => ask(deleteInstance, { code }, { efficient: true })
