import { Eye, EyeOff } from 'lucide-react'
import { type ComponentProps, type ReactNode, useState } from 'react'
import { FormRow, IconButton, InputGroup } from '../../ui'

export interface AuthInputProps extends ComponentProps<'input'> {
  label: string
  /** Registration shows its labels; signing in has only signs and placeholders. */
  showLabel?: boolean
  icon: ReactNode
  help?: string
  error?: string
  /** Inside the field, at its end. */
  after?: ReactNode
}

/** A field of the sign-in window. What a password field hides, a button shows. */
export function AuthInput({ label, showLabel = false, icon, help, error, after, type, ...input }: AuthInputProps) {
  const [visible, setVisible] = useState(false)
  const isPassword = type === 'password'
  return (
    <FormRow label={label} hiddenLabel={!showLabel} help={help} error={error}>
      <InputGroup
        {...input}
        type={isPassword && visible ? 'text' : type}
        before={icon}
        after={
          isPassword ? (
            <IconButton
              label={visible ? '隐藏密码' : '显示密码'}
              icon={visible ? <EyeOff /> : <Eye />}
              pressed={visible}
              className="aria-pressed:bg-transparent"
              onClick={() => setVisible(!visible)}
            />
          ) : (
            after
          )
        }
        className="min-h-10"
        inputClassName="h-9.5"
      />
    </FormRow>
  )
}
