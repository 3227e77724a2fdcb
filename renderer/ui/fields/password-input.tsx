import { Eye, EyeOff } from 'lucide-react'
import { type ComponentProps, useState } from 'react'
import { IconButton } from '../actions/icon-button'
import { InputGroup } from './input-group'

/** A password that the page holds and can show. One that the page never learns is a `SecretField`. */
export function PasswordInput(props: Omit<ComponentProps<'input'>, 'type' | 'children'>) {
  const [shown, setShown] = useState(false)
  return (
    <InputGroup
      {...props}
      type={shown ? 'text' : 'password'}
      after={
        <IconButton
          size="xs"
          label={shown ? '隐藏密码' : '显示密码'}
          icon={shown ? <EyeOff /> : <Eye />}
          disabled={props.disabled}
          onClick={() => setShown(!shown)}
        />
      }
    />
  )
}
