/*
 * Picks the form control for one input of an app by its controlType, and translates between the
 * stored text and what that control works with. Text goes in and out for each kind: a checkbox or
 * switch uses "true" and "false", a multi-select a JSON array, the others their plain text. Where
 * a stored text doesn't fit, the control gets an empty value, but nothing is written back until
 * the user acts. Files and folders can also be typed, or asked for through a dialog channel.
 */
import { File, Folder } from 'lucide-react'
import { type ChangeEvent, useState } from 'react'
import { dialogs } from '../../../common/ipc/channels/apps'
import { parseStoredGlobalParamValue, parseStringArray } from '../../../common/run-params'
import { Checkbox, Input, PasswordInput, Select, Switch, Textarea } from '../../ui'
import { call } from '../bridge/call'
import { failureText } from '../feedback/error-text'
import { appToast } from '../feedback/toast'
import { DatePicker } from './date-picker'
import { MultiSelect } from './multi-select'
import { PathPickerInput } from './path-picker-input'
import { TimePicker } from './time-picker'

export interface ParamControlProps {
  /** An unknown kind is a text box. */
  controlType: string
  /** The stored text, for every kind. One that the control can't show looks empty, and stays until it is changed. */
  value: string
  onChange: (value: string) => void
  options?: readonly string[]
  placeholder?: string
  disabled?: boolean
  id?: string
  'aria-label'?: string
  'aria-labelledby'?: string
  'aria-describedby'?: string
  'aria-invalid'?: boolean
  'aria-required'?: boolean
}

/** Asks for one input of an app, in the way that its author chose. */
export function ParamControl({ controlType, value, onChange, options = [], placeholder, ...field }: ParamControlProps) {
  // With `||` an empty placeholder gets the general hint too, which a default parameter wouldn't
  // do.
  const hinted = { ...field, placeholder: placeholder || '请输入' }
  const typed = {
    ...hinted,
    value,
    onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => onChange(event.target.value),
  }
  // Repeated and empty options are dropped, so each value stands for one entry: "a", "", "a", "b"
  // become a and b.
  const choices = [...new Set(options)].filter(Boolean).map(option => ({ value: option, label: option }))
  switch (controlType) {
    case 'textarea':
      return <Textarea {...typed} className="max-h-48" />
    // A text that doesn't read as a number shows as an empty field. An accepted one is shown
    // trimmed, not as the parsed number, so its digits stay as they were stored.
    case 'number':
      return (
        <Input
          {...typed}
          type="number"
          step="any"
          value={parseStoredGlobalParamValue('number', value) === undefined ? '' : value.trim()}
        />
      )
    case 'password':
      return <PasswordInput {...typed} />
    case 'date':
      return <DatePicker {...hinted} value={/^\d{4}-\d\d-\d\d$/.test(value) ? value : ''} onValueChange={onChange} />
    // The picker could read "08:30" as well, but here a time without seconds counts as none; what
    // the control writes has them.
    case 'time':
      return (
        <TimePicker
          {...hinted}
          precision="second"
          value={/^\d\d:\d\d:\d\d$/.test(value) ? value : ''}
          onValueChange={onChange}
        />
      )
    // Just the exact text "true" is on. An empty text shows as off, and the first click stores
    // "true".
    case 'checkbox':
      return <Checkbox {...field} checked={value === 'true'} onCheckedChange={on => onChange(String(on))} />
    case 'switch':
      return <Switch {...field} checked={value === 'true'} onCheckedChange={on => onChange(String(on))} />
    case 'single-select':
      return <Select {...hinted} options={choices} value={value} onValueChange={onChange} />
    // Choosing a and b stores ["a","b"]. Taking the last choice away stores [], not an empty text.
    case 'multi-select':
      return (
        <MultiSelect
          {...hinted}
          options={choices}
          searchPlaceholder="搜索选项..."
          emptyText="暂无可选项"
          value={parseStringArray(value)}
          onValueChange={chosen => onChange(JSON.stringify(chosen))}
        />
      )
    case 'file':
    case 'folder':
      return <PathControl {...hinted} kind={controlType} value={value} onChange={onChange} />
    default:
      return <TextControl {...hinted} value={value} onChange={onChange} />
  }
}

type OneControlProps = Omit<ParamControlProps, 'controlType' | 'options'>

/** A one-line field would join the addresses of a list. It doesn't change back, which would take the focus away. */
function TextControl({ onChange, ...field }: OneControlProps) {
  const [hadLines, setHadLines] = useState(false)
  // Set while drawing and not in an effect: React draws again at once, before the one-line field
  // reaches the page. The check of hadLines keeps this from repeating.
  if (!hadLines && /[\r\n]/.test(field.value)) setHadLines(true)
  return hadLines ? (
    <Textarea {...field} rows={2} className="max-h-48" onChange={event => onChange(event.target.value)} />
  ) : (
    <Input {...field} onChange={event => onChange(event.target.value)} />
  )
}

/**
 * The keys are the control types themselves, so PathControl finds its text, icon and dialog by
 * kind. Nothing is asked before the button is pressed.
 */
const PATH_KINDS = {
  file: { text: '选择文件', icon: <File />, ask: () => call(dialogs.selectFile) },
  folder: { text: '选择文件夹', icon: <Folder />, ask: () => call(dialogs.selectFolder) },
}

function PathControl({ kind, disabled, ...field }: OneControlProps & { kind: keyof typeof PATH_KINDS }) {
  const { text, icon, ask } = PATH_KINDS[kind]
  const choose = async () => {
    try {
      const path = await ask()
      // An empty answer leaves the present path as it is.
      if (path) field.onChange(path)
    } catch (error) {
      // A failed call ends here as a message, and the path stays unchanged. The fallback text is
      // made from the button's, as in 选择文件失败.
      appToast.error(failureText(error, `${text}失败`))
    }
  }
  return (
    <PathPickerInput
      {...field}
      buttonText={text}
      buttonIcon={icon}
      inputDisabled={disabled}
      buttonDisabled={disabled}
      onSelect={choose}
    />
  )
}
