/*
 * Lays out the signed-out window: a decorative panel beside either the sign-in or the registration
 * form, chosen by the prop. In windows up to 54rem wide the panel is hidden and the form has the
 * whole width.
 */
import { useEffect, useRef } from 'react'
import logo from '../pictures/logo.svg'
import { AuthWindowHeader } from '../window/auth-window-header'
import { LoginFormSection } from './login-form-section'
import { PartnersPicture } from './partners-picture'
import { RegisterFormSection } from './register-form-section'

/** Fills the window while nobody is signed in. */
export function Login({ loginState }: { loginState: 'login' | 'register' }) {
  // Wraps whichever form is shown, so the effect below can find its first input without knowing
  // the form. Child inputs are already in the document when the effect runs. It depends on
  // `loginState` alone, so switching tabs within the sign-in form does not move the focus.
  const form = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each form begins in its first field.
  useEffect(() => form.current?.querySelector('input')?.focus(), [loginState])
  return (
    <div className="window-fill flex min-w-0 flex-col overflow-hidden bg-background">
      <AuthWindowHeader />
      <div className="flex min-h-0 flex-1 p-2">
        <section
          aria-label="Korvane"
          className="relative flex w-[46%] flex-col items-center justify-center overflow-hidden rounded-xl bg-linear-to-b from-brand/4 to-brand/12 max-[54rem]:hidden"
        >
          <PartnersPicture logo={logo} />
          <h1 className="mt-10 font-semibold text-3xl tracking-tight">Korvane</h1>
          <p className="mt-2 text-base text-muted-foreground">数据决策智能体 AGENT 平台</p>
        </section>
        <main className="flex min-w-0 flex-1 overflow-y-auto">
          <div ref={form} className="mx-auto mt-[max(12rem,calc(50vh-13rem))] w-90 max-w-full pb-8">
            {loginState === 'register' ? <RegisterFormSection /> : <LoginFormSection />}
          </div>
        </main>
      </div>
    </div>
  )
}
