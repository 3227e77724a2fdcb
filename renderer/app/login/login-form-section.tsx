/*
 * Lets the user choose between the password form and the phone code form, and links to
 * registration. Just one form is mounted at a time, so switching tabs discards what was typed in
 * the other, along with its sign-in attempt.
 */
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { Button, Tabs } from '../../ui'
import { EmailPasswordLoginForm } from './email-password-login-form'
import { PhoneCodeLoginForm } from './phone-code-login-form'

/**
 * `as const` keeps the values literal, and the state's type is derived from them.
 */
const WAYS = [
  { value: 'password', label: '账号密码登录' },
  { value: 'code', label: '手机验证码登录' },
] as const

export function LoginFormSection() {
  const [way, setWay] = useState<(typeof WAYS)[number]['value']>('password')
  const navigate = useNavigate()
  return (
    <>
      <h2 className="mb-4 font-semibold text-2xl">登录</h2>
      <Tabs label="登录方式" items={WAYS} value={way} onValueChange={setWay} panelClassName="min-h-55 pt-6">
        {way === 'password' ? <EmailPasswordLoginForm /> : <PhoneCodeLoginForm />}
      </Tabs>
      <p className="mt-5 flex justify-center gap-1 text-muted-foreground">
        还没有账号？
        <Button variant="link" onClick={() => navigate('/register')}>
          立即注册
        </Button>
      </p>
    </>
  )
}
