import { type ComponentType, type ReactNode, useEffect, useState } from 'react'

/** A view whose code is fetched when it is first drawn. React's own `lazy` would keep the placeholder for 300 ms. */
export function lazyView<Props extends object>(load: () => Promise<ComponentType<Props>>, placeholder?: ReactNode) {
  let Loaded: ComponentType<Props> | undefined
  // biome-ignore lint/correctness/noComponentHookFactories: it is called once for each view, at the top of a module.
  return function LazyView(props: Props) {
    const [outcome, setOutcome] = useState<{ error?: unknown }>()
    useEffect(() => {
      // Another place may have fetched it between drawing and now.
      load().then(
        view => {
          Loaded = view
          setOutcome({})
        },
        error => setOutcome({ error }),
      )
    }, [])
    if (outcome?.error) throw outcome.error
    return Loaded ? <Loaded {...props} /> : placeholder
  }
}

/** The same for a dialog: it is there only while it is open, so each opening begins afresh. */
export function lazyDialog<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  const View = lazyView(load)
  return (props: Props & { open: boolean }) => props.open && <View {...props} />
}
