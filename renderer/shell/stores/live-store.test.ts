import { expect, it } from 'vitest'
import { LiveStore } from './live-store'

class Search extends LiveStore<{ found: string[]; failure: string }> {
  constructor() {
    super({ found: [], failure: '' })
  }
  protected begin() {}
  ask(answer: Promise<string>) {
    return this.takeLatest(
      'search',
      answer,
      value => this.set(next => void next.found.push(value)),
      error =>
        this.set(next => {
          next.failure = String(error)
        }),
    )
  }
}

function deferred() {
  let resolve = (_value: string) => {}
  let reject = (_error: Error) => {}
  const promise = new Promise<string>((yes, no) => {
    resolve = yes
    reject = no
  })
  return { promise, resolve, reject }
}

it('drops answers that were overtaken or come after the end', async () => {
  const search = new Search()
  const end = search.start()
  const slow = deferred()
  const older = search.ask(slow.promise)
  await search.ask(Promise.resolve('newer'))
  slow.resolve('older')
  await older
  expect(search.state.found).toEqual(['newer'])

  const late = deferred()
  const afterwards = search.ask(late.promise)
  end()
  search.start()
  late.reject(new Error('gone'))
  await afterwards
  expect(search.state).toEqual({ found: ['newer'], failure: '' })

  await search.ask(Promise.reject(new Error('offline')))
  expect(search.state.failure).toBe('Error: offline')
})
