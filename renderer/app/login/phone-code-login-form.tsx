/*
 * Signs in with a phone number and a code sent to it. The button inside the code field first has
 * the phone field validated, then requests the code, and afterwards moves the user on to typing
 * it. Submitting validates both fields and passes them to the sign-in attempt, which opens the
 * workspaces once the login is confirmed.
 */
import { zodResolver } from '@hookform/resolvers/zod'
import { Lock, Smartphone } from 'lucide-react'
import { useState } from 'react'
import { useForm } from 'react-hook-form'
import { useNavigate } from 'react-router'
import { phoneLoginService } from '../../shell/cloud/account'
import { Button, LateNote } from '../../ui'
import { codeLoginRules } from './account-rules'
import { AuthInput } from './auth-input'
import { CodeButton } from './code-button'
import { SignIn } from './sign-in'

export function PhoneCodeLoginForm() {
  const navigate = useNavigate()
  // Help text for the code field, taken from the answer to the latest successful code request.
  const [codeNote, setCodeNote] = useState<string>()
  // Must outlive a single submit. If the login was given but could not be confirmed, submitting
  // the same phone and code again repeats only the confirmation, since the code cannot be used
  // twice.
  const [attempt] = useState(() => new SignIn())
  // `trigger` checks the phone alone, so a code can be requested while the code field is still
  // empty. `getValues` returns the raw input and not the schema's output, which is why the
  // receiver trims the number itself.
  const { register, handleSubmit, trigger, getValues, setFocus, formState } = useForm({
    resolver: zodResolver(codeLoginRules),
    defaultValues: { phone: '', messageCode: '' },
  })
  const { errors, isSubmitting } = formState

  const signIn = handleSubmit(async login => {
    try {
      // False means that the user has been told why, so the form just stays. `replace` keeps the
      // sign-in page out of the history.
      if (await attempt.run(login, phoneLoginService)) void navigate('/ai-workspaces', { replace: true })
    } catch (error) {
      // The client has told the user.
      console.error('Login error:', error)
    }
  })

  return (
    <form noValidate className="flex flex-col gap-4" onSubmit={signIn}>
      <AuthInput
        {...register('phone')}
        type="tel"
        label="手机号"
        placeholder="手机号"
        icon={<Smartphone />}
        autoComplete="tel"
        error={errors.phone?.message}
      />
      <AuthInput
        {...register('messageCode')}
        label="验证码"
        placeholder="请输入验证码"
        icon={<Lock />}
        inputMode="numeric"
        autoComplete="one-time-code"
        help={codeNote}
        error={errors.messageCode?.message}
        after={
          <CodeButton
            sentText="验证码已发送到您的手机"
            onSent={note => {
              // An answer without a note clears the one from an earlier request.
              setCodeNote(note)
              setFocus('messageCode')
            }}
            receiver={async () =>
              (await trigger('phone')) ? { type: 1, phone: getValues('phone').trim() } : undefined
            }
          />
        }
      />
      <Button type="submit" variant="primary" className="mt-2 h-10" loading={isSubmitting}>
        登录
      </Button>
      {isSubmitting && <LateNote>服务响应较慢，还在登录…</LateNote>}
    </form>
  )
}
