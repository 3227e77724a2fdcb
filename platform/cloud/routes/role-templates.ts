/*
 * Serves the template market: list, details, versions, download and publishing. Each route ties a
 * shared request definition to a zod schema, and the handler gets the parsed input, in some routes
 * with the account that asks. The handlers share the `templates` records; publishing also consults
 * the uploaded files and the store's apps, while a download adds to the counter.
 */
import { z } from 'zod'
import {
  publishTemplate,
  type StoreTemplateRow,
  templateDownload,
  templateInfo,
  templateList,
  templateVersions,
} from '../../../common/cloud/role-templates'
import type { Files } from '../files'
import { profileOf } from '../records/accounts'
import type { RoleTemplates } from '../records/role-templates'
import { Refusal } from '../refusal'
import { code, pageFields, pageOf, type Route, route } from '../route'
import type { StoreApp } from '../seeds/apps'
import type { Downloads } from '../store'
import { CapabilitySummary } from './partners'

const optionalText = z.string().optional()
const named = z.array(z.object({ code: z.string(), name: z.string() }))

/**
 * What a publisher has to send. The schema checks shape only: `bundleUrl` may be any http or https
 * address here, and whether the bundle was uploaded is left to the publish handler.
 */
const Listing = z.object({
  id: code,
  name: code,
  description: z.string(),
  version: code,
  icon: z.string().nullable(),
  tags: z.array(z.string()),
  category: optionalText,
  creator: z.object({ name: z.string(), type: z.string() }),
  releaseNote: optionalText,
  minClientVersion: optionalText,
  schemaVersion: z.number(),
  bundleUrl: z.url({ protocol: /^https?$/ }),
  capabilitySummary: CapabilitySummary,
  rolePreview: z.object({ title: z.string(), summary: z.string() }),
  dependencies: z.object({
    apps: z.array(
      z.object({ appCode: code, name: z.string(), minVersion: optionalText, required: z.boolean().optional() }),
    ),
  }),
  includedAgents: named,
  includedSchedules: named,
  knowledgeSummary: z.object({ count: z.number(), description: z.string() }),
  status: z.literal('published'),
})

/**
 * Expects a keyword in lower case, as only the row's own texts are lowered here.
 */
const holds = ({ name, description, tags }: StoreTemplateRow, keyword: string): boolean =>
  [name, description, ...tags].some(text => text.toLowerCase().includes(keyword))

export const roleTemplateRoutes = (
  templates: RoleTemplates,
  storeApps: readonly StoreApp[],
  files: Files,
  downloads: Downloads,
): Route[] => [
  route(
    templateList,
    z.object({ ...pageFields, keyword: optionalText, category: optionalText, tag: optionalText }),
    ({ pageNo, pageSize, keyword = '', category, tag }) => {
      // Without a keyword this is '', which every text includes, so the search keeps all rows.
      const wanted = keyword.trim().toLowerCase()
      const rows = templates
        .list()
        .filter(row => holds(row, wanted))
        .filter(row => (!category || row.category === category) && (!tag || row.tags.includes(tag)))
      return pageOf(rows, pageNo, pageSize)
    },
  ),
  route(templateInfo, z.object({ id: code }), ({ id }, account) => ({
    ...templates.get(id),
    isOwn: templates.isOpenTo(account, id),
  })),
  route(templateVersions, z.object({ id: code }), ({ id }) =>
    templates
      .versions(id)
      .map(({ version }) => ({ version }))
      .reverse(),
  ),
  route(templateDownload, z.object({ id: code, version: optionalText }), ({ id, version }) => {
    // Looked up before counting, so a lookup that throws leaves the counter alone.
    const { bundleUrl, dependencies } = templates.get(id, version)
    downloads.add('template', id)
    return { downloadUrl: bundleUrl, bundleUrl, apps: dependencies.apps.map(({ appCode }) => ({ appCode })) }
  }),
  route(publishTemplate, Listing, (listing, account) => {
    // The three refusals come before `publish`, so a refused listing changes no records. Anything
    // but the number 1 counts as no permission.
    if (profileOf(account).canPublishDhTemplate !== 1) throw new Refusal('您的账号没有发布职业模板的权限。')
    if (!files.holds(listing.bundleUrl)) throw new Refusal('模板包还没有上传，请重新发布。')
    // Nobody else could hire it, and an own app is never handed out: its flow may hold its author's passwords.
    const ownApps = listing.dependencies.apps.filter(app => !storeApps.some(({ info }) => info.appCode === app.appCode))
    // One app that the store lacks is enough to refuse, even if it is marked as not required. Two
    // such apps A and B read “A”“B” in the message.
    if (ownApps.length > 0) {
      const names = ownApps.map(({ name }) => `“${name}”`).join('')
      throw new Refusal(`${names}是自建应用，别人无法获取。请先在“可调用应用”里关闭，再发布。`)
    }
    return templates.publish(account, listing)
  }),
]
