/*
 * Creates an account from a name, an e-mail address, a code sent to that address and a password.
 * The code button validates the address before asking for a code. A successful registration does
 * not sign the user in: it stores the new account and password where the sign-in form looks for
 * them, then goes there. A rejected registration leaves the form as it was, ready for another try.
 */
import { zodResolver } from '@hookform/resolvers/zod'
import { Lock, Mail, UserRound } from 'lucide-react'
import { useState } from 'react'
import { useForm } from 'react-hook-form'
import { useNavigate } from 'react-router'
import { registerService } from '../../shell/cloud/account'
import { appToast } from '../../shell/feedback/toast'
import { Button } from '../../ui'
import { registrationRules } from './account-rules'
import { AuthInput } from './auth-input'
import { CodeButton } from './code-button'
import { rememberLogin } from './remembered-login'

export function RegisterFormSection() {
  const navigate = useNavigate()
  const [codeNote, setCodeNote] = useState<string>()
  // The resolver covers the whole form on submit, while the code button uses `trigger` to check
  // the e-mail field by itself. What `getValues` returns has not been through the schema, so the
  // receiver trims the address to match what registration will send.
  const { register, handleSubmit, trigger, getValues, setFocus, formState } = useForm({
    resolver: zodResolver(registrationRules),
    defaultValues: { username: '', email: '', messageCode: '', password: '' },
  })
  const { errors, isSubmitting } = formState
  // Shared by the link and by a finished registration. Replacing the entry means that going back
  // does not return to this form.
  const goToLogin = () => void navigate('/login', { replace: true })

  // `account` is the schema's output: name, address and code are trimmed, the password is exactly
  // as typed.
  const signUp = handleSubmit(async account => {
    try {
      await registerService(account)
      appToast.success('注册成功')
      // So the sign-in form opens filled.
      await rememberLogin({ email: account.email, remember: false }, account.password)
      // Has to come after the awaited save, because the sign-in form reads the remembered account
      // once, when it mounts. Leaving earlier could open it without the password. A failure to
      // store the password is only logged by `rememberLogin`, so the user still gets here and
      // types it by hand.
      goToLogin()
    } catch (error) {
      // The client has told the user.
      console.error('Register error:', error)
    }
  })

  return (
    <>
      <h2 className="mb-6 font-semibold text-2xl">注册</h2>
      <form noValidate className="flex flex-col gap-4" onSubmit={signUp}>
        <AuthInput
          {...register('username')}
          showLabel
          label="用户名"
          placeholder="用户名"
          icon={<UserRound />}
          error={errors.username?.message}
        />
        <AuthInput
          {...register('email')}
          type="email"
          showLabel
          label="邮箱"
          placeholder="邮箱"
          icon={<Mail />}
          autoComplete="email"
          error={errors.email?.message}
        />
        <AuthInput
          {...register('messageCode')}
          showLabel
          label="验证码"
          placeholder="请输入验证码"
          icon={<Lock />}
          autoComplete="one-time-code"
          help={codeNote}
          error={errors.messageCode?.message}
          after={
            <CodeButton
              sentText="验证码已发送到您的邮箱"
              onSent={note => {
                // Shown as help under the code field; undefined removes an earlier note.
                setCodeNote(note)
                // Takes the user from the button straight to the field where the code belongs.
                setFocus('messageCode')
              }}
              receiver={async () =>
                (await trigger('email')) ? { type: 2, email: getValues('email').trim() } : undefined
              }
            />
          }
        />
        <AuthInput
          {...register('password')}
          type="password"
          showLabel
          label="密码"
          placeholder="请输入密码"
          icon={<Lock />}
          autoComplete="new-password"
          error={errors.password?.message}
        />
        <Button type="submit" variant="primary" className="mt-2 h-10" loading={isSubmitting}>
          注册
        </Button>
      </form>
      <p className="mt-5 flex justify-center gap-1 text-muted-foreground">
        已有账号？
        <Button variant="link" onClick={goToLogin}>
          立即登录
        </Button>
      </p>
    </>
  )
}
