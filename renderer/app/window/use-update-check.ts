import { useEffect, useState } from 'react'
import { usePageState } from '../../shell/stores/page-store'
import { updateStore } from '../../shell/stores/update-store'

type Outcome = 'not-available' | 'available' | 'error'

const isOutcome = (status: string): status is Outcome => ['not-available', 'available', 'error'].includes(status)

/** Returns what starts a check. Only the outcome of a check that was started so is reported, once. */
export function useUpdateCheck(report: (outcome: Outcome) => void) {
  const status = usePageState(updateStore, state => state.status)
  const [asked, setAsked] = useState(false)
  useEffect(() => {
    if (!asked || !isOutcome(status)) return
    setAsked(false)
    report(status)
  }, [asked, status, report])
  return () => {
    void updateStore.checkAppUpdate()
    setAsked(true)
  }
}
