/*
 * Edits the app manifest as JSON text, with one button that fills in a draft and one that indents
 * what is there. The text belongs to the parent: typing and both buttons only report new text
 * through onChange. validateOptionalJson is the rule for the form field around it.
 */
import type { ComponentProps } from 'react'
import { appToast } from '../../../shell/feedback/toast'
import { Button, Textarea } from '../../../ui'

export async function validateOptionalJson(_rule: unknown, value: unknown) {
  // The manifest is optional, so blank text passes without being parsed.
  if (typeof value !== 'string' || !value.trim()) return
  try {
    JSON.parse(value)
  } catch {
    throw new Error('应用清单必须是有效 JSON')
  }
}

export interface ManifestEditorProps extends Omit<ComponentProps<'textarea'>, 'value' | 'onChange'> {
  value?: string
  onChange?: (text: string) => void
  /** A manifest to begin with. */
  draft: () => object
}

export function ManifestEditor({ value = '', onChange, draft, ...field }: ManifestEditorProps) {
  const format = () => {
    try {
      // JSON.parse throws before onChange is reached, so faulty text stays as it was typed.
      onChange?.(JSON.stringify(JSON.parse(value), null, 2))
    } catch {
      appToast.error('JSON 格式有误，无法格式化')
    }
  }
  return (
    <div className="flex flex-col gap-1.5">
      <Textarea
        {...field}
        aria-labelledby={undefined}
        aria-label="应用清单 JSON"
        placeholder="输入应用清单 JSON"
        spellCheck={false}
        rows={4}
        className="max-h-72 font-mono"
        value={value}
        onChange={event => onChange?.(event.target.value)}
      />
      <div className="flex items-center gap-2">
        <p className="mr-auto text-muted-foreground text-xs">有了应用清单，数字伙伴才能在对话里调用这个应用。</p>
        <Button size="sm" disabled={Boolean(value.trim())} onClick={() => onChange?.(JSON.stringify(draft(), null, 2))}>
          按流程填写
        </Button>
        <Button size="sm" disabled={!value.trim()} onClick={format}>
          格式化 JSON
        </Button>
      </div>
    </div>
  )
}
