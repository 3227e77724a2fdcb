import { useEffect } from 'react'
import { useLocation, useNavigate } from 'react-router'
import type { UnfinishedInstall } from './install-partner'

/** Hands on what the user came to the page to go on with. Once, since a reload shows the same location again. */
export function useUnfinishedInstall(goOn: (install: UnfinishedInstall) => void) {
  const { pathname, state } = useLocation()
  const navigate = useNavigate()
  const unfinished: UnfinishedInstall | undefined = state?.unfinished
  // biome-ignore lint/correctness/useExhaustiveDependencies: each install is handed on once.
  useEffect(() => {
    if (!unfinished) return
    void navigate(pathname, { replace: true })
    goOn(unfinished)
  }, [unfinished])
}
