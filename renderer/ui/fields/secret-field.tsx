/*
 * A single-line input for a secret whose text stays masked until the user asks to see it. Typing,
 * removing and undoing all go out through one callback and come back as the value prop; only the
 * shown or masked state lives here.
 */
import { Eye, EyeOff, Trash2, Undo2 } from 'lucide-react'
import { type ComponentProps, useState } from 'react'
import { IconButton } from '../actions/icon-button'
import { InputGroup } from './input-group'

export interface SecretFieldProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'type'> {
  /** Whether something is stored. The page never learns what. */
  saved: boolean
  /** A text replaces what is stored, an empty one keeps it, null removes it. */
  value: string | null
  onValueChange: (value: string | null) => void
}

export function SecretField({ saved, value, onValueChange, placeholder, disabled, ...props }: SecretFieldProps) {
  const [shown, setShown] = useState(false)
  // With something saved, '' offers removal, null offers the undo, which sends '' again, and 'abc'
  // offers neither but can be shown. The input itself gets '' for null, so it stays controlled.
  const removed = value === null
  const keeps = saved && value === ''
  return (
    <InputGroup
      {...props}
      type={shown ? 'text' : 'password'}
      autoComplete="new-password"
      spellCheck={false}
      disabled={disabled}
      value={value ?? ''}
      placeholder={removed ? '保存后移除' : keeps ? '已保存' : placeholder}
      onChange={event => onValueChange(event.target.value)}
      after={
        disabled ? undefined : (
          <>
            {value && (
              <IconButton
                size="xs"
                label={shown ? '隐藏' : '显示'}
                icon={shown ? <EyeOff /> : <Eye />}
                onClick={() => setShown(!shown)}
              />
            )}
            {keeps && <IconButton size="xs" label="移除" icon={<Trash2 />} onClick={() => onValueChange(null)} />}
            {removed && <IconButton size="xs" label="撤销移除" icon={<Undo2 />} onClick={() => onValueChange('')} />}
          </>
        )
      }
    />
  )
}
