import type { ComponentProps } from 'react'
import { appToast } from '../../../shell/feedback/toast'
import { Button, Textarea } from '../../../ui'

export async function validateOptionalJson(_rule: unknown, value: unknown) {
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
}

export function ManifestEditor({ value = '', onChange, ...field }: ManifestEditorProps) {
  const format = () => {
    try {
      onChange?.(JSON.stringify(JSON.parse(value), null, 2))
    } catch {
      appToast.error('JSON 格式有误，无法格式化')
    }
  }
  return (
    <div className="flex flex-col items-end gap-1.5">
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
      <Button size="sm" disabled={!value.trim()} onClick={format}>
        格式化 JSON
      </Button>
    </div>
  )
}
