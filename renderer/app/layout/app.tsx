import { useEffect, useState } from 'react'
import { authStore } from '../../shell/account/auth-store'
import { logLine } from '../page-log'
import { Layout } from './layout'

/** The frame of the signed-in pages, drawn as soon as it is known who is signed in. */
export default function App() {
  const [loading, setLoading] = useState(true)
  useEffect(() => {
    logLine('info', 'renderer start')
    // A failure is logged there, and the frame is drawn without a name.
    void authStore.getLoaclUserInfo().finally(() => setLoading(false))
  }, [])
  return loading ? null : <Layout />
}
