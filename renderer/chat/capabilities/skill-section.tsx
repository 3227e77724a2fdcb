/*
 * Shows the skills enabled for a chat, each with a button that deletes it, and a menu that adds
 * more. The `skills` store supplies the list, the error and the slugs being deleted, and carries
 * out each action. The market can be opened from two places, the menu and the text for an empty
 * list, and both set the same flag in the store.
 */
import { FileUp, FolderUp, Store, Trash2 } from 'lucide-react'
import { getSkillName } from '../../shell/enabled-skills'
import { usePageState } from '../../shell/stores/page-store'
import { Avatar, Button, IconButton } from '../../ui'
import type { PartnerChat } from '../page/state/partner-chat'
import { CapabilityAddPopover } from './capability-add-popover'
import { CapabilityRow, CapabilitySection, SHOWN_ON_HOVER } from './capability-section'

/**
 * The keys are more than names: `file` and `directory` are handed to `importSkill` as they stand.
 */
const SKILL_IMPORT_KINDS = [
  { key: 'market', label: '从技能市场添加', icon: <Store /> },
  { key: 'file', label: '从本地文件导入', icon: <FileUp /> },
  { key: 'directory', label: '从本地文件夹导入', icon: <FolderUp /> },
] as const

export function SkillSection({ chat: { skills }, index }: { chat: PartnerChat; index: number }) {
  const enabled = usePageState(skills, state => state.skills)
  const deleting = usePageState(skills, state => state.deletingSkillSlugs)
  // The skill travels along in its item, since the row needs its description and the deletion
  // needs the whole object. `key` must remain the slug: the row looks it up in `deleting` to show
  // the spinner.
  const items = enabled.map(skill => {
    const title = getSkillName(skill)
    return { skill, key: skill.slug, title, glyph: <Avatar name={title} size={24} /> }
  })
  const entries = SKILL_IMPORT_KINDS.map(kind => ({
    ...kind,
    // Once `market` is ruled out, TypeScript knows that the key is `file` or `directory`.
    onPick: () => (kind.key === 'market' ? skills.setMarketOpen(true) : skills.importSkill(kind.key)),
  }))
  return (
    <CapabilitySection
      label="技能"
      index={index}
      items={items}
      empty={
        <>
          教会数字伙伴一套可复用的做事方法，可直接
          <Button variant="link" className="text-xs" onClick={() => skills.setMarketOpen(true)}>
            从技能市场添加
          </Button>
        </>
      }
      add={<CapabilityAddPopover addLabel="添加技能" title="添加技能" entries={entries} />}
      error={usePageState(skills, state => state.error)}
      onRetry={() => skills.refresh()}
    >
      {items.map(({ skill, key, title, glyph }) => (
        <CapabilityRow key={key} glyph={glyph} name={title} hint={skill.description}>
          <IconButton
            size="xs"
            label={`删除${title}`}
            tooltip="删除技能"
            icon={<Trash2 />}
            loading={deleting.has(key)}
            className={SHOWN_ON_HOVER}
            onClick={() => skills.deleteSkill(skill)}
          />
        </CapabilityRow>
      ))}
    </CapabilitySection>
  )
}
