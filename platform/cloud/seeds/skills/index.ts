/*
 * Turns a fixed list of skill texts into market rows with downloadable zip archives. Names and
 * descriptions come from each text's front matter, while category, tags and recommendation stand
 * in the list here. Each archive is packed once, and that one buffer is hashed, stored as a
 * download and returned beside its row. The raw texts are also exported by folder name for the
 * role templates, which pack them into their own bundles.
 */
import type { MarketSkillRow } from '../../../../common/cloud/skills'
import { sha256 } from '../../../sha256'
import { type Assets, packTexts } from '../assets'
import type { IconName } from '../icons'
import { splitSkill } from '../skill-text'
import meetingNotes from './meeting-notes.md'
import plainLanguage from './plain-language.md'
import productCopy from './product-copy.md'
import salesReview from './sales-review.md'
import tableCleanup from './table-cleanup.md'
import weeklyReport from './weekly-report.md'

export interface MarketSkill {
  row: MarketSkillRow
  archive: Buffer
}

/**
 * The text must begin with front matter holding name, name_zh and description, or splitSkill
 * throws and createSkills fails as a whole.
 */
type Entry = Pick<MarketSkillRow, 'folderName' | 'categoryCode' | 'tags' | 'recommended'> & { text: string }

/**
 * Order matters, since the row id is the position plus one: weekly-report is 1 and plain-language
 * is 6. Add new entries at the end to keep the existing ids.
 */
const ENTRIES: readonly Entry[] = [
  {
    folderName: 'weekly-report',
    categoryCode: 'productivity',
    tags: ['周报', '总结'],
    recommended: true,
    text: weeklyReport,
  },
  {
    folderName: 'meeting-notes',
    categoryCode: 'productivity',
    tags: ['会议', '待办'],
    recommended: true,
    text: meetingNotes,
  },
  {
    folderName: 'table-cleanup',
    categoryCode: 'data_analysis',
    tags: ['表格', '清洗'],
    recommended: true,
    text: tableCleanup,
  },
  {
    folderName: 'sales-review',
    categoryCode: 'data_analysis',
    tags: ['销售', '分析'],
    recommended: false,
    text: salesReview,
  },
  {
    folderName: 'product-copy',
    categoryCode: 'content_creation',
    tags: ['文案', '电商'],
    recommended: false,
    text: productCopy,
  },
  {
    folderName: 'plain-language',
    categoryCode: 'content_creation',
    tags: ['改写', '沟通'],
    recommended: false,
    text: plainLanguage,
  },
]

/**
 * Keys are the folder names that a template lists under its skills.
 */
export const skillTexts: Readonly<Record<string, string>> = Object.fromEntries(
  ENTRIES.map(({ folderName, text }) => [folderName, text]),
)

/**
 * Spread first into each row, so a field set later in the row wins over the one here.
 */
const ALL_SKILLS = {
  version: '1.0.0',
  installCount: 0,
  updatedAt: '2026-01-05T04:00:00.000Z',
  author: 'Korvane',
  originType: 'KORVANE',
  license: 'MIT',
  sourceUrl: '',
}

/**
 * Taking text out of the entry keeps the whole document from being spread into the row.
 */
export const createSkills = (assets: Assets, icon: (name: IconName) => string): MarketSkill[] =>
  ENTRIES.map(({ text, ...entry }, index) => {
    const { folderName } = entry
    const { name, nameZh, description } = splitSkill(text)
    // Hash and download must come from this same buffer, or the digest in the row would not match
    // what is served.
    const archive = packTexts({ 'SKILL.md': text })
    // The one description fills both language fields. The cast on the icon name bypasses the type
    // check, so a new folder name needs an icon of the same name under skill/.
    const row: MarketSkillRow = {
      ...ALL_SKILLS,
      ...entry,
      id: index + 1,
      name,
      nameCn: nameZh,
      description,
      descriptionCn: description,
      iconUrl: icon(`skill/${folderName}` as IconName),
      sha256: sha256(archive),
      downloadUrl: assets.add(`/market/skills/${folderName}.zip`, 'application/zip', archive),
    }
    return { row, archive }
  })

/** A skill that a test puts into the market. */
export const describeAddedSkill = (
  assets: Assets,
  id: number,
  name: string,
  archive: Buffer,
  digest = sha256(archive),
): MarketSkill => ({
  archive,
  row: {
    ...ALL_SKILLS,
    id,
    name,
    nameCn: name,
    folderName: name,
    description: '',
    descriptionCn: '',
    categoryCode: 'other',
    tags: [],
    recommended: false,
    iconUrl: '',
    sha256: digest,
    downloadUrl: assets.add(`/market/skills/added-${id}.zip`, 'application/zip', archive),
  },
})
