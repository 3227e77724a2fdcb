/*
 * Asks the cloud for role templates and turns its loosely typed replies into one fixed shape. A
 * read request goes through `ask`, then `reshape` takes the payload out, hands it to the matching
 * reader and puts what comes back into the reply. The readers try alternative field names in a
 * fixed order and fall back when a field is missing or of another type. The payload of a download
 * passes unchanged, and publishing returns its reply as `ask` gives it.
 */
import type { CloudPage, CloudResponse } from '../../../common/cloud/endpoint'
import type { CapabilitySummary } from '../../../common/cloud/partners'
import {
  type DigitalHumanPublishPayload,
  publishTemplate,
  type TemplateListRequest,
  templateDownload,
  templateInfo,
  templateList,
  templateVersions,
} from '../../../common/cloud/role-templates'
import { isRecord } from '../../../common/is-record'
import { ask, getResponsePayload } from './http'
import { firstNonEmptyString, readArray, readNumber, readString } from './read-fields'

type Announced = DigitalHumanPublishPayload

/** A role template as the store offers it. */
export interface DigitalHumanStoreTemplate {
  /**
   * Empty when the cloud named none. The list drops such templates; a single one is returned all
   * the same.
   */
  id: string
  name: string
  version: string | null
  description: string | null
  icon: string | null
  tags: string[]
  category: string | null
  /** The creator's name. */
  creater: string | null
  /**
   * When the cloud sends a mere name, this is made from it, with `creatorType` or else 'user' as
   * its type.
   */
  creator: { name: string; type: string } | null
  capabilitySummary: CapabilitySummary | null
  rolePreview: Announced['rolePreview'] | null
  knowledgeSummary: Announced['knowledgeSummary'] | null
  dependencies: Announced['dependencies'] | null
  includedAgents: Announced['includedAgents']
  includedSchedules: Announced['includedSchedules']
  /**
   * Null when no count could be read, which is not the same as 0.
   */
  downloadCount: number | null
  /** The package, where the store names it already. */
  bundleUrl?: string
  createTime: string | null
  updateTime: string | null
  /** Told of a single one: whether the user may publish under its id. */
  isOwn?: boolean
}

export interface TemplatePage extends CloudPage<DigitalHumanStoreTemplate> {
  pageNo: number
  pageSize: number
  hasNextPage: boolean
}

export const getDigitalHumanStoreList = async (query: TemplateListRequest) =>
  reshape(await ask(templateList, query), normalizeTemplateListResponse)

export const getDigitalHumanStoreInfo = async (id: string) =>
  reshape(await ask(templateInfo, { id }), normalizeTemplate)

/** The latest version unless one is named. */
export const getDigitalHumanStoreDownload = async (template: { id: string; version?: string }) =>
  reshape(await ask(templateDownload, template), payload => payload)

export const getDigitalHumanStoreVersions = async (id: string) =>
  reshape(await ask(templateVersions, { id }), readVersions)

export const publishDigitalHumanTemplate = (template: DigitalHumanPublishPayload) => ask(publishTemplate, template)

/** A reply without a payload stays as it is. */
function reshape<R, T>(reply: CloudResponse<R>, read: (payload: R) => T): CloudResponse<T> {
  const payload = getResponsePayload(reply)
  // Only undefined counts as no payload. A null would still be read, and the list reader would
  // make an empty page of it.
  const shaped = payload === undefined ? undefined : read(payload)
  // Both names get the same value, so a caller may read either and never meets the raw payload
  // under the other.
  return { ...reply, result: shaped, data: shaped }
}

const readVersions = (payload: unknown): { version: string }[] => {
  // The first of the two that is an array wins, even an empty one.
  const versions = isRecord(payload) ? [payload.data, payload.versions].find(Array.isArray) : payload
  // Entries that are no records drop out. A record without a version stays with an empty one, and
  // a version 2 becomes '2'.
  return readArray(versions).flatMap(entry =>
    isRecord(entry) ? [{ ...entry, version: String(entry.version ?? '') }] : [],
  )
}

export function normalizeTemplateListResponse(payload: unknown): TemplatePage {
  const fields = isRecord(payload) ? payload : {}
  const rows = Array.isArray(payload) ? payload : [fields.data, fields.records, fields.list].find(Array.isArray)
  // The reader gives a row without any id an empty one, so the filter has to come after it. The
  // page can thus hold fewer rows than the cloud sent, and the fallback figures below count only
  // those that are kept.
  const data = readArray(rows)
    .map(normalizeTemplate)
    .filter(({ id }) => id)
  return {
    ...fields,
    data,
    pageNo: readNumber(fields.pageNo) ?? readNumber(fields.current) ?? 1,
    pageSize: readNumber(fields.pageSize) ?? readNumber(fields.size) ?? data.length,
    totalCount: readNumber(fields.totalCount) ?? readNumber(fields.total) ?? data.length,
    hasNextPage: fields.hasNextPage === true,
  }
}

const recordOrNull = <T>(value: unknown): T | null =>
  // Shown piece by piece; a missing piece is left out there.
  isRecord(value) ? (value as T) : null

/** Fields that are not named here stay as the cloud sent them. */
export function normalizeTemplate(value: unknown): DigitalHumanStoreTemplate {
  const raw = isRecord(value) ? value : {}
  // Blank texts are passed over and the others trimmed: { templateId: ' t1 ' } gets the id 't1',
  // which also serves as its name when neither `name` nor `title` is given.
  const id = firstNonEmptyString(raw.id, raw.templateId, raw.code) ?? ''
  const creater = readCreatorName(raw)
  // The spread has to come first, or raw fields would overwrite the cleaned ones: a creator sent
  // as text would replace the record made from it.
  return {
    ...raw,
    id,
    name: firstNonEmptyString(raw.name, raw.title) ?? id,
    version: firstNonEmptyString(raw.version, raw.templateVersion) ?? null,
    description: readString(raw.description) ?? readString(raw.desc) ?? null,
    icon: readString(raw.icon) ?? null,
    tags: readArray(raw.tags).filter(tag => typeof tag === 'string'),
    category: readString(raw.category) ?? null,
    creater,
    creator:
      recordOrNull(raw.creator) ?? (creater ? { name: creater, type: readString(raw.creatorType) ?? 'user' } : null),
    capabilitySummary: recordOrNull(raw.capabilitySummary),
    rolePreview: recordOrNull(raw.rolePreview),
    knowledgeSummary: recordOrNull(raw.knowledgeSummary),
    dependencies: recordOrNull(raw.dependencies) ?? (Array.isArray(raw.apps) ? { apps: raw.apps } : null),
    // Lists of names; what else they hold nobody reads.
    includedAgents: readArray(raw.includedAgents) as Announced['includedAgents'],
    includedSchedules: readArray(raw.includedSchedules) as Announced['includedSchedules'],
    downloadCount: readDownloadCount(raw) ?? null,
    bundleUrl: readString(raw.bundleUrl),
    createTime: readString(raw.createTime) ?? null,
    updateTime: readString(raw.updateTime) ?? null,
  }
}

/**
 * A creator record decides alone: when it has no usable name the answer is null, even if `creater`
 * is filled. An empty creator text gives way to `creater`.
 */
function readCreatorName({ creator, creater }: Record<string, unknown>): string | null {
  if (isRecord(creator)) return firstNonEmptyString(creator.name) ?? null
  return readString(creator) || (firstNonEmptyString(creater) ?? null)
}

/** A number, also when it comes as text. */
export function readDownloadCount(template: Record<string, unknown>): number | undefined {
  const stats = isRecord(template.stats) ? template.stats : {}
  // The template's own counts go before those in `stats`, and the first finite number wins, 0
  // included. With downloadCount 'many' and stats.downloadCount 3, Number('many') is NaN, so the
  // loop goes on and returns 3.
  for (const value of [template.downloadCount, template.download_count, stats.downloadCount, stats.download_count]) {
    // A blank text leaves `text` undefined, so `readNumber` gets the string itself and refuses it.
    // Number(' ') would have made it 0 downloads.
    const text = firstNonEmptyString(value)
    const count = readNumber(text ? Number(text) : value)
    if (count !== undefined) return count
  }
  return undefined
}
