/*
 * Shows code in a CodeMirror view that React merely surrounds: CodeArea draws an empty div, loads
 * the view's module and mounts the view into it. CodeEditor uses one CodeArea for the value on the
 * page and another in a dialog for a draft, which reaches the caller's onChange through the
 * confirming button. Text goes down to the view in an effect after each render and comes up
 * through the view's listener, and both ways compare first, so that an unchanged text isn't sent
 * round again.
 */
import { Pencil } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { Button, cn, Dialog } from '../../ui'
import type { CodeLanguage } from './code-view'

const LANGUAGE_LABELS: Record<CodeLanguage, string> = { javascript: 'JavaScript', python: 'Python', shell: 'Shell' }

export interface CodeEditorProps {
  value?: string
  onChange?: (value: string) => void
  language?: CodeLanguage
  height?: string
  placeholder?: string
  /** Whether the code changes only in the dialog. */
  readOnly?: boolean
}

/** Shows a piece of code and opens it in a large editor, whose changes count only once they are confirmed. */
export function CodeEditor({
  value = '',
  onChange,
  language = 'javascript',
  height = '160px',
  placeholder,
  readOnly = true,
}: CodeEditorProps) {
  // Undefined means that the dialog is closed; a string means open, even an empty one. So the
  // checks compare with undefined and don't test for truth.
  const [draft, setDraft] = useState<string>()
  const label = `${LANGUAGE_LABELS[language]}代码`
  const close = () => setDraft(undefined)
  return (
    <div className="flex w-full min-w-0 flex-col gap-1.5">
      <Button variant="ghost" size="sm" className="self-end" icon={<Pencil />} onClick={() => setDraft(value)}>
        编辑
      </Button>
      <CodeArea
        value={value}
        onChange={onChange}
        language={language}
        label={label}
        height={height}
        placeholder={placeholder}
        readOnly={readOnly}
      />
      <Dialog
        open={draft !== undefined}
        onOpenChange={open => !open && close()}
        title={`编辑${label}`}
        description="编辑完成后点击确定应用本次修改。"
        width={1040}
        dismissible={false}
        footer={
          <>
            <Button onClick={close}>取消</Button>
            <Button
              variant="primary"
              onClick={() => {
                if (draft !== undefined) onChange?.(draft)
                close()
              }}
            >
              确定
            </Button>
          </>
        }
      >
        <CodeArea
          value={draft ?? ''}
          onChange={setDraft}
          language={language}
          label={label}
          height="min(70vh, calc(85vh - 9.5rem))"
          placeholder={placeholder}
          folding
        />
      </Dialog>
    </div>
  )
}

interface CodeAreaProps extends Required<Pick<CodeEditorProps, 'value' | 'language' | 'height'>> {
  onChange?: (value: string) => void
  label: string
  placeholder?: string
  readOnly?: boolean
  folding?: boolean
}

function CodeArea({ value, onChange, height, readOnly = false, folding = false, ...options }: CodeAreaProps) {
  const place = useRef<HTMLDivElement>(null)
  const view = useRef<import('@codemirror/view').EditorView>(undefined)
  // The view outlives many renders, so its listener reads the present value and callback from
  // here, not from the render that created it.
  const latest = useRef({ value, onChange })
  useEffect(() => {
    latest.current = { value, onChange }
    const current = view.current
    // After typing, the parent hands back the text that the view already holds. Replacing it then
    // would disturb the cursor for nothing.
    if (current && current.state.doc.toString() !== value)
      current.dispatch({ changes: { from: 0, to: current.state.doc.length, insert: value } })
  })
  const { language, label, placeholder } = options
  useEffect(() => {
    let gone = false
    // The editor is large, and most pages show no code.
    void import('./code-view').then(({ createCodeView }) => {
      // The import can end after the cleanup has run, and a view made then would have nobody to
      // destroy it.
      if (gone || !place.current) return
      view.current = createCodeView(place.current, {
        text: latest.current.value,
        language,
        label,
        placeholder,
        readOnly,
        folding,
        onChange: text => {
          // A replacement dispatched by the effect above arrives here as well; a text equal to the
          // latest value isn't reported back.
          if (text !== latest.current.value) latest.current.onChange?.(text)
        },
      })
    })
    // A change of language, label or mode ends this view and builds another from the latest value.
    // The cursor and the undo history go with the old one.
    return () => {
      gone = true
      view.current?.destroy()
      view.current = undefined
    }
  }, [language, label, placeholder, readOnly, folding])
  return <div ref={place} style={{ height }} className={cn('w-full overflow-hidden rounded-md bg-[#1d2027]')} />
}
