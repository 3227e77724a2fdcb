/**
 * One kind of store, for each partner whose page is open. What the user has started outlasts its page, and they may be
 * back by the time it ends: its result then belongs to the store of the new page.
 */
export class ShownStores<Store> {
  private readonly stores = new Map<string, Store>()

  add(wkpCode: string, store: Store, life: AbortSignal) {
    this.stores.set(wkpCode, store)
    life.addEventListener('abort', () => this.of(wkpCode) === store && this.stores.delete(wkpCode))
  }

  of(wkpCode: string): Store | undefined {
    return this.stores.get(wkpCode)
  }
}
