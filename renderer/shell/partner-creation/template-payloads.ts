/*
 * Turns a package or an export into the two records that go to the cloud: a partner's role, and
 * its announcement in the store. Both builders are pure and share the helpers above them, which
 * clean up codes and tags, merge app codes and count knowledge files. The counts end in a
 * capability summary of the same shape on either path, though a package and an export name their
 * lists differently.
 */
import type { CapabilitySummary, DigitalHumanInstancePayload } from '../../../common/cloud/partners'
import type { DigitalHumanPublishPayload } from '../../../common/cloud/role-templates'
import type {
  DigitalHumanRoleProfile,
  DigitalHumanTemplateManifest,
  DigitalHumanTemplateSummary,
  TemplateContentLists,
} from '../../../common/digital-humans/role-template'
import { uniqueStrings } from '../../../common/unique-strings'

type Summary = DigitalHumanTemplateSummary | null | undefined

/**
 * Each run of other characters becomes one hyphen, and hyphens at the ends go: ' Daily Report! '
 * turns into '-daily-report-', then 'daily-report'. The lookbehind lets the last match start only
 * at the head of a run, so long runs are not scanned again from each hyphen. The fallback is
 * returned as given, without this cleaning.
 */
export const normalizeDigitalHumanTemplateId = (text: string, fallback: string): string =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9._-]+/g, '-')
    .replace(/^-+|(?<!-)-+$/g, '') || fallback

/**
 * Splits at Western and Chinese commas, the enumeration comma and line breaks, so '电商， 电商\n表格、'
 * gives two tags.
 */
export const splitPublishTags = (text = ''): string[] => uniqueStrings(text.split(/[,\n，、]/))

/**
 * Joins the package's own apps with those its role may use, own ones first. Without a summary,
 * null or undefined goes to uniqueStrings as it is.
 */
export const getTemplateRequiredAppCodes = (summary: Summary): string[] =>
  uniqueStrings(summary && [...summary.apps.map(app => app.appCode), ...(summary.roleProfile?.toolScope?.apps ?? [])])

type Knowledge = { knowledgeFiles: string[]; compiledKnowledgeFiles?: string[] }

/**
 * The documents of a package, or of what was exported into one. An exported knowledge base holds several files for each,
 * one of them its page.
 */
export function getTemplateKnowledgeFileCount(content: Knowledge | null | undefined): number {
  // Files below manifests/ count neither as pages nor in the fallback.
  const files = content?.compiledKnowledgeFiles?.filter(path => !path.startsWith('manifests/')) ?? []
  // Leaves out just wiki/index.md and wiki/log.md. A deeper wiki/shop/index.md is a page, since
  // the lookahead tests right after 'wiki/'.
  const pages = files.filter(path => /^wiki\/(?!(?:index|log)\.md$)/.test(path))
  // Pages stand for the documents; without one, each remaining file counts. One knowledge file
  // with wiki/index.md, wiki/a.md and raw/a.txt makes 1 + 1 = 2; without wiki/a.md it makes 1 + 2
  // = 3.
  return (content?.knowledgeFiles.length ?? 0) + (pages.length || files.length)
}

export const buildTemplateCapabilitySummary = (summary: DigitalHumanTemplateSummary): CapabilitySummary => ({
  appCount: getTemplateRequiredAppCodes(summary).length,
  agentCount: summary.agentSlugs.length,
  scheduleCount: summary.schedules.length,
  hasKnowledgePack: getTemplateKnowledgeFileCount(summary) > 0,
})

/**
 * The lists are counted as they stand, while a package's apps are merged first.
 */
export const buildExportCapabilitySummary = (exported: TemplateContentLists): CapabilitySummary => ({
  appCount: exported.apps.length,
  agentCount: exported.agents.length,
  scheduleCount: exported.schedules.length,
  hasKnowledgePack: getTemplateKnowledgeFileCount(exported) > 0,
})

export interface InstanceDescription {
  wkpCode: string
  displayName: string
  description?: string | null
  avatar?: string | null
  templateSummary?: Summary
  /**
   * 'store' here is enough, even when the summary's own reference says 'local'.
   */
  templateSource?: string
}

/** What the cloud keeps of a partner's role. */
export function buildDigitalHumanInstancePayload(input: InstanceDescription): DigitalHumanInstancePayload {
  const summary = input.templateSummary
  // Holds the manifest when either origin says 'store', else something falsy. Without a summary
  // the role counts as not from the store, whatever templateSource says, as there is no id or
  // version to send.
  const stored = summary && [input.templateSource, summary.templateRef.source].includes('store') && summary.manifest
  // Without a profile the snapshot is null; with one, its missing fields become empty texts or
  // lists, and just the first goal is kept.
  const role = summary?.roleProfile
  return {
    wkpCode: input.wkpCode,
    templateId: stored ? stored.id : null,
    templateVersion: stored ? stored.version : null,
    source: stored ? 1 : 0,
    displayName: input.displayName,
    description: input.description || summary?.manifest.description || null,
    avatar: input.avatar || summary?.manifest.icon || null,
    roleSnapshot: role
      ? {
          title: role.title ?? '',
          goal: role.goals?.[0] ?? '',
          positioning: role.positioning ?? '',
          duties: role.duties ?? [],
        }
      : null,
    capabilitySummary: summary ? buildTemplateCapabilitySummary(summary) : null,
  }
}

export interface Publication {
  manifest: DigitalHumanTemplateManifest
  exported: TemplateContentLists
  bundleUrl: string
  roleProfile?: Pick<DigitalHumanRoleProfile, 'title' | 'positioning'> | null
  /**
   * An app without an entry, or with an empty name, is announced under its code.
   */
  appNameByCode?: ReadonlyMap<string, string>
  appVersionByCode?: ReadonlyMap<string, string | undefined>
  category?: string
  creatorName?: string
  creatorType?: string
  releaseNote?: string
  minClientVersion?: string
}

/** How an exported partner is announced in the store. */
export function buildDigitalHumanPublishPayload(input: Publication): DigitalHumanPublishPayload {
  const { manifest, exported, roleProfile } = input
  const knowledgeCount = getTemplateKnowledgeFileCount(exported)
  // The description prefers the manifest's text and the preview's summary the role's positioning;
  // each falls back to the other.
  return {
    id: manifest.id,
    name: manifest.name,
    description: manifest.description || roleProfile?.positioning || '',
    version: manifest.version,
    icon: manifest.icon || null,
    tags: manifest.tags ?? [],
    category: input.category?.trim() || undefined,
    creator: { name: input.creatorName?.trim() || '用户', type: input.creatorType?.trim() || 'user' },
    releaseNote: input.releaseNote?.trim() || undefined,
    minClientVersion: input.minClientVersion?.trim() || undefined,
    schemaVersion: manifest.schemaVersion || 1,
    bundleUrl: input.bundleUrl,
    capabilitySummary: buildExportCapabilitySummary(exported),
    rolePreview: {
      title: roleProfile?.title || manifest.name,
      summary: roleProfile?.positioning || manifest.description || '',
    },
    dependencies: {
      apps: exported.apps.map(appCode => ({
        appCode,
        name: input.appNameByCode?.get(appCode) || appCode,
        minVersion: input.appVersionByCode?.get(appCode) || undefined,
        required: true,
      })),
    },
    includedAgents: exported.agents.map(slug => ({ code: slug, name: slug })),
    includedSchedules: exported.schedules.map((name, index) => ({
      code: normalizeDigitalHumanTemplateId(name, `schedule-${index + 1}`),
      name,
    })),
    knowledgeSummary: {
      count: knowledgeCount,
      description: knowledgeCount > 0 ? `包含 ${knowledgeCount} 个本地知识文件` : '未包含本地知识文件',
    },
    status: 'published',
  }
}
