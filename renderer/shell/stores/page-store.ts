import { type Draft, enableMapSet, produce } from 'immer'
import { useSyncExternalStore } from 'react'
import { createStore, type StoreApi } from 'zustand/vanilla'

// Lists that keep the order of arrival are maps: plain objects sort keys made of digits.
enableMapSet()

/**
 * State that several components read and one class changes. Two changes in one click draw once. Constructors only
 * store, so a test or a page can import a store without starting anything.
 */
export class PageStore<S extends object> {
  private readonly cell: StoreApi<S>

  constructor(initial: S) {
    this.cell = createStore<S>(() => initial)
  }

  get state(): S {
    return this.cell.getState()
  }

  readonly subscribe = (listener: () => void) => this.cell.subscribe(listener)

  protected set(change: (next: Draft<S>) => void) {
    const next = produce(this.state, draft => {
      change(draft)
    })
    this.cell.setState(next, true)
  }
}

/**
 * Draws again only when the picked value changes. `pick` takes a value out of the state and makes none: a list made
 * there is new at each look, and React never stops drawing.
 */
export const usePageState = <S extends object, V = S>(
  store: PageStore<S>,
  pick = (state: S) => state as unknown as V, // Without a pick, V is S.
): V => useSyncExternalStore(store.subscribe, () => pick(store.state))
