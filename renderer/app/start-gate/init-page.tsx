import { useEffect, useState } from 'react'
import { useNavigate } from 'react-router'
import { authStore } from '../../shell/account/auth-store'
import { ensureServerManagedLlmConnection } from '../../shell/account/managed-llm'
import { ensureDefaultDigitalHuman } from '../../shell/partner-creation/default-partner'
import { Button, LateNote } from '../../ui'
import { lazyViews } from '../lazy-views'
import logo from '../pictures/logo.svg'
import { AuthWindowHeader } from '../window/auth-window-header'

/** A later one is awaited by the chat that needs it. */
const LONGEST_WAIT_FOR_MODEL = 1_000

/** Where the user goes at the start, or nowhere while the cloud cannot be asked. */
type Way = '/login' | '/ai-workspaces' | 'unavailable'

/** The first thing that each start shows: it finds out whether the login still holds. */
export function InitPage() {
  const navigate = useNavigate()
  const [retry, setRetry] = useState(0)
  const [unavailable, setUnavailable] = useState(false)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each retry checks again.
  useEffect(() => {
    const gate = new AbortController()
    void findWay(gate.signal, () => setUnavailable(false)).then(way => {
      if (gate.signal.aborted) return
      if (way === 'unavailable') setUnavailable(true)
      else void navigate(way, { replace: true })
    })
    return () => gate.abort()
  }, [retry, navigate])

  return (
    <div className="window-fill flex flex-col">
      <AuthWindowHeader />
      <main
        aria-live="polite"
        role="status"
        className="window-drag flex flex-1 flex-col items-center justify-center gap-6 pb-9"
      >
        <img src={logo} alt="Korvane" width={72} height={72} draggable={false} />
        {unavailable ? (
          <>
            <p className="text-base">无法连接服务，请检查网络后重试。</p>
            <Button variant="primary" onClick={() => setRetry(retry + 1)}>
              重试
            </Button>
          </>
        ) : (
          <LateNote>正在连接服务…</LateNote>
        )}
      </main>
    </div>
  )
}

/** Goes no further than the first answer once a later check, or another page, has taken over. */
async function findWay(gate: AbortSignal, onAsked: () => void): Promise<Way> {
  try {
    await authStore.getLoaclUserInfo()
    onAsked()
    // The next page comes while the cloud answers. If it doesn't, opening it tries again.
    const loadNextPage = authStore.state.currentUserInfo ? lazyViews.layout : lazyViews.login
    loadNextPage().catch(() => {})
    const check = await authStore.fetchUserInfo()
    if (check === 'unavailable' || gate.aborted) return 'unavailable'
    if (check === 'expired') return await forgetLogin()
    const model = ensureServerManagedLlmConnection({ source: 'app-init' })
    await Promise.race([model, new Promise(resolve => setTimeout(resolve, LONGEST_WAIT_FOR_MODEL))])
    // The login may have been refused while the connection was set up.
    if (authStore.state.sessionExpired) return await forgetLogin()
    ensureDefaultDigitalHuman().catch(error => console.error('[default-digital-human] 应用启动时自动创建失败:', error))
    return '/ai-workspaces'
  } catch (error) {
    console.error('Start check error:', error)
    return authStore.state.sessionExpired ? forgetLogin().catch(() => 'unavailable' as const) : 'unavailable'
  }
}

async function forgetLogin() {
  // Without a login there is nothing to forget, and the main process may be taking one on at this moment.
  if (authStore.state.currentUserInfo) await authStore.invalidateSession()
  return '/login' as const
}
