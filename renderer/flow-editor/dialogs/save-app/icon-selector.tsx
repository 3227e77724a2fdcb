/*
 * Lets the user choose an app icon in a popover, from the presets or by uploading a picture. The
 * choice stays in local state, in marked for a preset and in uploaded for a picture, and reaches
 * onChange only when it is confirmed. A picked file has to pass the checks in take before it is
 * uploaded, and the upload hook hands its result to setUploaded.
 */
import { Plus } from 'lucide-react'
import { useRef, useState } from 'react'
import { inMegabytes, MAX_ICON_BYTES } from '../../../../common/limits'
import { appToast } from '../../../shell/feedback/toast'
import { appIcons, DEFAULT_APP_ICON_URL } from '../../../shell/preset-icons'
import { usePictureUpload } from '../../../shell/use-picture-upload'
import { Button, PictureRadioGroup, Popover, Spinner, Tabs } from '../../../ui'

const PICTURE_TYPES = ['image/jpeg', 'image/png']

const TABS = [
  { value: 'icon', label: '图标' },
  { value: 'local', label: '本地图标' },
] as const

/**
 * React leaves out an attribute that is undefined, so an empty address gives an image without src.
 */
const picture = (url: string) => <img src={url || undefined} alt="" className="size-full rounded-md object-cover" />

export interface IconSelectorProps {
  id?: string
  /** The icon's address. */
  value?: string
  onChange?: (url: string) => void
}

export function IconSelector({ id, value, onChange }: IconSelectorProps) {
  // An empty string counts as no icon too, which ?? would let through.
  const current = value || DEFAULT_APP_ICON_URL
  const [open, setOpen] = useState(false)
  const [tab, setTab] = useState<'icon' | 'local'>('icon')
  const [marked, setMarked] = useState(current)
  const [uploaded, setUploaded] = useState('')
  const { uploading, upload } = usePictureUpload(setUploaded)
  // The file input is hidden, so the visible button opens it through this ref.
  const filePicker = useRef<HTMLInputElement>(null)

  const take = (file: File) => {
    // Both checks run, so a large file of the wrong type gets two messages. A file of exactly
    // MAX_ICON_BYTES is already refused.
    const refusals = [
      !PICTURE_TYPES.includes(file.type) && '图片只能是 JPG/PNG 格式！',
      file.size >= MAX_ICON_BYTES && `图片大小不能超过 ${inMegabytes(MAX_ICON_BYTES)}!`,
    ].filter(refusal => refusal !== false)
    for (const refusal of refusals) appToast.error(refusal)
    if (refusals.length === 0) void upload(file)
  }

  return (
    <Popover
      label="选择应用图标"
      width={340}
      open={open}
      onOpenChange={next => {
        // Drops a mark left over from an opening that was cancelled. The tab and the uploaded
        // picture are kept.
        if (next) setMarked(current)
        setOpen(next)
      }}
      trigger={
        <Button id={id} aria-label="选择应用图标" className="size-12 min-w-0 self-start p-1">
          {picture(current)}
        </Button>
      }
    >
      <Tabs label="图标来源" items={TABS} value={tab} onValueChange={setTab} className="-mt-2" panelClassName="py-3">
        {tab === 'icon' ? (
          <PictureRadioGroup
            aria-label="图标"
            options={appIcons.map(({ name, url }) => ({ value: url, label: name, picture: picture(url) }))}
            value={marked}
            onValueChange={setMarked}
          />
        ) : (
          <div className="flex flex-col items-center gap-1.5 text-muted-foreground text-xs">
            <Button
              aria-label="上传图片"
              disabled={uploading}
              className="size-15 min-w-0 border-dashed p-1"
              onClick={() => filePicker.current?.click()}
            >
              {uploading ? <Spinner decorative /> : uploaded ? picture(uploaded) : <Plus />}
            </Button>
            上传图片
            <input
              ref={filePicker}
              hidden
              type="file"
              accept={PICTURE_TYPES.join()}
              onChange={({ target }) => {
                const file = target.files?.[0]
                if (file) take(file)
                // Otherwise the same file couldn't be picked again.
                target.value = ''
              }}
            />
          </div>
        )}
      </Tabs>
      <div className="flex justify-end gap-2">
        <Button size="sm" onClick={() => setOpen(false)}>
          取消
        </Button>
        <Button
          size="sm"
          variant="primary"
          disabled={uploading}
          onClick={() => {
            // Without an upload, confirming on the local tab hands back the icon that is shown
            // now. The button is disabled during an upload, so this can't run before the new
            // address has arrived.
            onChange?.(tab === 'icon' ? marked : uploaded || current)
            setOpen(false)
          }}
        >
          确定
        </Button>
      </div>
    </Popover>
  )
}
