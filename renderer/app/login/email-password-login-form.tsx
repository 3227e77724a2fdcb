/*
 * Signs in with a phone number or e-mail address and a password. The form starts from the
 * remembered account, and the kept password follows asynchronously. Submitting validates the
 * fields, runs the sign-in attempt, moves on to the workspaces and then updates what is
 * remembered. A failed attempt leaves the user on the form with the fields intact.
 */
import { zodResolver } from '@hookform/resolvers/zod'
import { Lock, UserRound } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Controller, useForm } from 'react-hook-form'
import { useNavigate } from 'react-router'
import { loginService } from '../../shell/cloud/account'
import { Button, Checkbox, LateNote } from '../../ui'
import { isMobileNumber, passwordLoginRules } from './account-rules'
import { AuthInput } from './auth-input'
import { readRememberedLogin, readRememberedPassword, rememberLogin } from './remembered-login'
import { SignIn } from './sign-in'

export function EmailPasswordLoginForm() {
  const navigate = useNavigate()
  // One instance for the life of the form: it remembers an unconfirmed login between submits,
  // which a new instance per render would lose.
  const [attempt] = useState(() => new SignIn())
  // Read once on mount, so the default values and the effect below work from the same record.
  const [remembered] = useState(readRememberedLogin)
  const { control, register, handleSubmit, getValues, setValue, formState } = useForm({
    resolver: zodResolver(passwordLoginRules),
    defaultValues: { email: remembered?.email ?? '', password: '', remember: remembered?.remember ?? false },
  })
  const { errors, isSubmitting } = formState

  // The password may arrive after the user has begun typing, so it fills the field only while that
  // is empty. It does not depend on the remember flag: registration keeps a password with the flag
  // off, and it is filled in here as well.
  useEffect(() => {
    void readRememberedPassword(remembered).then(password => {
      if (!getValues('password')) setValue('password', password)
    })
  }, [remembered, getValues, setValue])

  const signIn = handleSubmit(async ({ email, password, remember }) => {
    try {
      const account = isMobileNumber(email) ? { phone: email } : { email }
      if (!(await attempt.run({ ...account, password }, loginService))) return
      void navigate('/ai-workspaces', { replace: true })
      // Reached only after a confirmed login, so a mistyped password is not stored. With the box
      // unticked, undefined removes a password kept earlier, while the account name is still
      // saved.
      await rememberLogin({ email, remember }, remember ? password : undefined)
    } catch (error) {
      // The client has told the user.
      console.error('Login error:', error)
    }
  })

  return (
    <form noValidate className="flex flex-col gap-4" onSubmit={signIn}>
      <AuthInput
        {...register('email')}
        label="手机号或者邮箱"
        placeholder="请输入手机号或者邮箱"
        icon={<UserRound />}
        autoComplete="username"
        error={errors.email?.message}
      />
      <AuthInput
        {...register('password')}
        type="password"
        label="密码"
        placeholder="请输入密码"
        icon={<Lock />}
        autoComplete="current-password"
        error={errors.password?.message}
      />
      <Controller
        name="remember"
        control={control}
        render={({ field: { value, onChange } }) => (
          <Checkbox checked={value} onCheckedChange={onChange}>
            记住密码
          </Checkbox>
        )}
      />
      <Button type="submit" variant="primary" className="mt-2 h-10" loading={isSubmitting}>
        登录
      </Button>
      {isSubmitting && <LateNote>服务响应较慢，还在登录…</LateNote>}
    </form>
  )
}
