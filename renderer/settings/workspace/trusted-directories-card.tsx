/*
 * Lists the folders outside the workspace that the agent may use, with a form on top to add one.
 * Rows and form share one access menu and hand their changes to the store. None of these changes
 * is shown ahead: a row appears, changes or goes once the store has saved it.
 */
import { FolderOpen, Plus, Trash2 } from 'lucide-react'
import { type SyntheticEvent, useState } from 'react'
import type { TrustedDirectory } from '../../../common/config/permissions'
import { IconButton, Input } from '../../ui'
import { CodeLine, EmptyLine, SettingsMenuSelect, type SettingsOption, settingsUI, TitledCard } from '../controls'
import { chooseDirectory } from './choose-directory'
import type { CardProps } from './workspace-settings'

const TRUSTED_DIRECTORY_ACCESS_OPTIONS: SettingsOption<TrustedDirectory['access']>[] = [
  { value: 'read', label: '只读', description: '允许读取、搜索和列举目录内容' },
  { value: 'read-write', label: '读写', description: '允许在当前权限模式下写入' },
]

/**
 * Anything but 'read-write' is labelled as read-only, the narrower right.
 */
const getTrustedDirectoryAccessLabel = (access: string) => (access === 'read-write' ? '读写' : '只读')

const accessSelect = { options: TRUSTED_DIRECTORY_ACCESS_OPTIONS, menuWidth: 220 }

/**
 * The path is handed back just as it is stored, because the store finds the entry to change or
 * remove by exact comparison.
 */
export const TrustedDirectoriesCard = ({ store, settings: { trustedDirectories } }: CardProps) => (
  <TitledCard
    title="信任目录"
    note="允许 AI 在工作区之外读取或读写指定目录。应用内部控制面与 SDK 目录仍会被拦截；用户凭据文件是否可访问取决于当前文件访问范围。"
  >
    <NewDirectoryForm store={store} />
    {trustedDirectories.length === 0 && <EmptyLine>暂无信任目录</EmptyLine>}
    {trustedDirectories.map(({ path, access }) => (
      <div key={path} className="flex items-center gap-2 px-4 py-2.5">
        <div className={settingsUI.labelGroup}>
          <CodeLine>{path}</CodeLine>
          <span className={settingsUI.description}>{getTrustedDirectoryAccessLabel(access)}</span>
        </div>
        <SettingsMenuSelect
          {...accessSelect}
          label={`${path} 的访问权限`}
          value={access}
          onValueChange={chosen => store.setDirectoryAccess({ path, access: chosen })}
        />
        <IconButton size="md" label="移除信任目录" icon={<Trash2 />} onClick={() => store.removeDirectory(path)} />
      </div>
    ))}
  </TitledCard>
)

/**
 * The form starts from this and returns to it after a success. `change` copies the entry, so this
 * shared object keeps its values.
 */
const NO_DIRECTORY: TrustedDirectory = { path: '', access: 'read' }

function NewDirectoryForm({ store }: Pick<CardProps, 'store'>) {
  const [entry, setEntry] = useState(NO_DIRECTORY)
  const [saving, setSaving] = useState(false)
  // Merges into the entry as it is when the update runs, so a path from the folder chooser does
  // not undo an access picked in the meantime.
  const change = (changed: Partial<TrustedDirectory>) => setEntry(current => ({ ...current, ...changed }))

  async function add(event: SyntheticEvent) {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    setSaving(true)
    // `trustDirectory` answers false for a failure and has then told the user. The text stays for
    // correction: 'docs', which is no full path, remains in the field.
    if (await store.trustDirectory(entry)) setEntry(NO_DIRECTORY)
    // Reached after a failure too, since the store catches the error; otherwise the field would
    // stay read-only.
    setSaving(false)
  }

  return (
    <form onSubmit={add} className="flex items-center gap-2 px-4 py-3">
      <Input
        aria-label="目录路径"
        placeholder="/opt/proj 或项目资料目录"
        spellCheck={false}
        readOnly={saving}
        value={entry.path}
        onChange={event => change({ path: event.target.value })}
      />
      <SettingsMenuSelect
        {...accessSelect}
        label="访问权限"
        value={entry.access}
        onValueChange={access => change({ access })}
      />
      <IconButton
        size="md"
        variant="plain"
        label="选择目录"
        icon={<FolderOpen />}
        onClick={() => chooseDirectory(path => change({ path }))}
      />
      <IconButton
        type="submit"
        size="md"
        variant="plain"
        label="添加信任目录"
        icon={<Plus />}
        disabled={!entry.path.trim()}
        loading={saving}
      />
    </form>
  )
}
