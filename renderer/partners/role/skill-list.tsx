/*
 * Lists the skills of a role, with buttons to add one from a file or a directory and to delete
 * one. It draws from the store's snapshot and marks of running work and keeps no state of its own.
 * A row therefore comes or goes only when the store has taken over a new snapshot, not at the
 * click.
 */
import { FilePlus, FolderPlus, Trash2 } from 'lucide-react'
import type { DigitalHumanSkillSummary } from '../../../common/digital-humans/builder'
import { confirm } from '../../shell/feedback/confirm'
import { usePageState } from '../../shell/stores/page-store'
import { Button, EllipsisText, IconButton } from '../../ui'
import { EmptyNote, RoleSection } from './role-section'
import { type RoleStore, skillName } from './role-store'

export function SkillList({ store, canWrite }: { store: RoleStore; canWrite: boolean }) {
  const { snapshot, running } = usePageState(store)
  // A snapshot that is not loaded yet looks like a role without skills: both give an empty list
  // and the note for it.
  const skills = snapshot?.assets.skills ?? []
  // Both import buttons share this, and both show loading while either import runs, since the
  // store has one mark for the two. `as const` keeps `sm` a literal that the button's size
  // accepts.
  const adding = { size: 'sm', disabled: !canWrite, loading: running.has('import-skill') } as const
  // Nothing is sent unless the question is confirmed. The result of the deletion is not needed
  // here, because the store itself reports success and failure by toast.
  const remove = async (skill: DigitalHumanSkillSummary) => {
    const question = { title: '删除技能', description: '删除后，数字人将不再使用这个技能。', confirmLabel: '删除' }
    if (await confirm({ ...question, intent: 'destructive' })) await store.deleteSkill(skill)
  }
  return (
    <RoleSection
      title="技能"
      description="添加数字人可以按需使用的专业技能。"
      actions={
        <>
          <Button {...adding} icon={<FilePlus />} onClick={() => store.importSkill('file')}>
            添加技能文件
          </Button>
          <Button {...adding} icon={<FolderPlus />} onClick={() => store.importSkill('directory')}>
            添加技能目录
          </Button>
        </>
      }
    >
      {skills.length === 0 ? (
        <EmptyNote>还没有添加技能</EmptyNote>
      ) : (
        <ul className="divide-y rounded-lg border">
          {skills.map(skill => (
            <li key={skill.slug} className="flex items-center gap-3 px-3.5 py-2">
              <div className="min-w-0 flex-1">
                <EllipsisText className="font-medium">{skillName(skill)}</EllipsisText>
                <EllipsisText lines={2} className="text-muted-foreground text-xs">
                  {skill.description || '未填写技能说明'}
                </EllipsisText>
              </div>
              <IconButton
                label={`删除${skillName(skill)}`}
                tooltip="删除"
                icon={<Trash2 />}
                disabled={!canWrite}
                loading={running.has(`delete-skill:${skill.slug}`)}
                onClick={() => remove(skill)}
              />
            </li>
          ))}
        </ul>
      )}
    </RoleSection>
  )
}
