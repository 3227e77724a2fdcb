/*
 * Shows a block's language on a button, which opens a popover with a list to search. The language
 * belongs to the parent and changes only through its callback; the filter lives here, and the
 * combobox knows whether the list is open. Opening and closing both go through one function, which
 * keeps these three in step.
 */
import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { t } from '../../shell/i18n'
import { Button, OptionList, Popover, useCombobox } from '../../ui'
import { filterLanguageOptions, getLanguageLabel, normalizeCodeLanguage } from './code-languages'

interface LanguagePickerProps {
  language: string | null
  onChange: (language: string | null) => void
  onOpenChange: (open: boolean) => void
}

export function LanguagePicker({ language, onChange, onOpenChange }: LanguagePickerProps) {
  const [filter, setFilter] = useState('')
  // Options hold ids in lower case, so a fence's "TypeScript" has to be normalized before it can
  // match one.
  const current = normalizeCodeLanguage(language)
  const combobox = useCombobox({
    entries: filterLanguageOptions(filter).map(({ value, label }) => ({
      value: value ?? '',
      content: label,
      selected: value === current,
    })),
    // Entries carry strings, so plain text's null travels as an empty one and is turned back here.
    onChoose: value => {
      onChange(value || null)
      setOpen(false)
    },
  })
  // Clears the filter each time, so the list starts whole when opened again. The parent is told as
  // well, since it keeps the button in sight while the popover is open. `onChoose` may name this
  // function before it is declared, because declarations are hoisted.
  function setOpen(open: boolean) {
    combobox.setOpen(open)
    setFilter('')
    onOpenChange(open)
  }
  return (
    <Popover
      open={combobox.open}
      onOpenChange={setOpen}
      label={t('editor.codeLanguage')}
      align="end"
      width={220}
      className="p-0"
      trigger={
        <Button
          variant="ghost"
          size="sm"
          aria-label="Select code language"
          title={t('editor.codeLanguage')}
          className="gap-1 px-2 font-normal text-muted-foreground text-xs [&_svg]:size-3.5"
        >
          <span className="max-w-32 truncate">{getLanguageLabel(language)}</span>
          <ChevronDown />
        </Button>
      }
    >
      <input
        {...combobox.inputProps}
        aria-label={t('editor.searchLanguages')}
        placeholder={t('editor.searchLanguages')}
        value={filter}
        className="h-9 w-full border-b bg-transparent px-3 outline-none"
        onChange={event => {
          setFilter(event.target.value)
          // A new filter changes which entries are listed, so the mark goes back to the current
          // language and doesn't stay where it was.
          combobox.list.setMarked(current ?? '')
        }}
      />
      <div className="p-1 *:max-h-60">
        <OptionList {...combobox.list} label={t('editor.codeLanguage')} emptyText="No languages found" />
      </div>
    </Popover>
  )
}
