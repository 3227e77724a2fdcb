import { useEffect, useMemo } from 'react'

/** A store for one partner, at work as long as the calling component shows that partner. */
export function usePartnerStore<Store extends { start(): () => void }>(
  Kind: new (wkpCode: string) => Store,
  wkpCode: string,
): Store {
  const store = useMemo(() => new Kind(wkpCode), [Kind, wkpCode])
  useEffect(() => store.start(), [store])
  return store
}
