/*
 * Shows a workspace's name and icon and lets the user replace the icon. A button opens a hidden
 * file input, the picked file is written, and the icon is then read again. The name is display
 * only.
 */
import { type ChangeEvent, useCallback, useRef, useState } from 'react'
import { Button, Spinner } from '../../ui'
import { SettingsCard, SettingsRow } from '../controls'
import { toast } from '../services/notices'
import { reasonOf } from '../services/reason'
import { useTranslation } from '../services/translator'
import { useLoaded } from '../use-loaded'
import { ICON_TYPES, readIcon, writeIcon } from './workspace-icon'

/** The name is the partner's, which the cloud keeps: it is changed where the partner is managed. */
export function InfoCard({ workspaceId, name }: { workspaceId: string; name: string }) {
  const { t } = useTranslation()
  // The callback changes only with the workspace, so the icon isn't read on every render. A failed
  // read isn't reported; the name's first letter appears instead.
  const { value: icon, reload } = useLoaded(useCallback(() => readIcon(workspaceId), [workspaceId]))
  const [uploading, setUploading] = useState(false)
  const chooser = useRef<HTMLInputElement>(null)

  async function upload({ target }: ChangeEvent<HTMLInputElement>) {
    const file = target.files?.[0]
    // Without a picked file there is nothing to write.
    if (!file) return
    setUploading(true)
    try {
      await writeIcon(workspaceId, file)
      // Must follow the finished write, or the old icon could be read back. It isn't awaited, and
      // the previous icon stays until the new one arrives.
      reload()
    } catch (error) {
      toast.error('上传图标失败', { description: reasonOf(error) })
    } finally {
      setUploading(false)
      // Else choosing the same file again would tell nothing.
      target.value = ''
    }
  }

  // Spreading the name splits it by code points, so a leading emoji isn't cut in half. An empty
  // name gives `W`.
  return (
    <SettingsCard>
      <SettingsRow label={t('common.name')} description={name || t('settings.workspace.untitled')} />
      <SettingsRow
        label={t('settings.workspace.icon')}
        action={
          <Button size="sm" disabled={uploading} onClick={() => chooser.current?.click()}>
            {uploading ? t('common.uploading') : t('common.change')}
          </Button>
        }
      >
        <span className="flex size-6 items-center justify-center overflow-hidden rounded-full bg-foreground-5 font-medium text-muted-foreground text-xs">
          {uploading ? (
            <Spinner />
          ) : icon ? (
            <img src={icon} alt={t('settings.workspace.icon')} className="size-full object-cover" />
          ) : (
            ([...name][0]?.toUpperCase() ?? 'W')
          )}
        </span>
        <input ref={chooser} hidden type="file" accept={ICON_TYPES} onChange={upload} />
      </SettingsRow>
    </SettingsCard>
  )
}
