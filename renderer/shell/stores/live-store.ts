import { PageStore } from './page-store'

/** A `PageStore` that lives as long as its page. Answers that come after the end are dropped. */
export abstract class LiveStore<S extends object> extends PageStore<S> {
  private life = new AbortController()
  private readonly questions = new Map<string, symbol>()

  /** Begins the work and returns what ends it, as an effect wants it. */
  start(): () => void {
    const life = new AbortController()
    this.life = life
    this.begin(life.signal)
    return () => life.abort()
  }

  /** Loads, subscriptions and timers. Whatever goes on ends when `life` is aborted. */
  protected abstract begin(life: AbortSignal): void

  /** Aborted when the page is left. */
  protected get lifeSignal(): AbortSignal {
    return this.life.signal
  }

  /** Whether the page was left. */
  protected get hasEnded(): boolean {
    return this.life.signal.aborted
  }

  protected async take<T>(answer: Promise<T>, use: (value: T) => void, failed: (error: unknown) => void) {
    const { signal } = this.life
    try {
      const value = await answer
      if (!signal.aborted) use(value)
    } catch (error) {
      if (!signal.aborted) failed(error)
    }
  }

  /** As `take`, and also drops the answer when a newer question of that name was asked meanwhile. */
  protected takeLatest<T>(name: string, answer: Promise<T>, use: (value: T) => void, failed: (error: unknown) => void) {
    const question = Symbol(name)
    this.questions.set(name, question)
    const isLatest = () => this.questions.get(name) === question
    return this.take(
      answer,
      value => {
        if (isLatest()) use(value)
      },
      error => {
        if (isLatest()) failed(error)
      },
    )
  }
}
