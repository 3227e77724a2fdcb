export interface InstalledPort<T> {
  install(value: T): void
  /** Fails with the port's own message while nothing is installed. */
  reach(): T
  /** The installed value, or nothing. */
  peek(): T | undefined
  clear(): void
}

/** A process-wide place that start-up fills and everybody else reads, such as a store or a service port. */
export function installOnce<T>(missingMessage: string): InstalledPort<T> {
  let installed: { value: T } | undefined
  return {
    install(value) {
      installed = { value }
    },
    reach() {
      if (!installed) throw new Error(missingMessage)
      return installed.value
    },
    peek: () => installed?.value,
    clear() {
      installed = undefined
    },
  }
}
