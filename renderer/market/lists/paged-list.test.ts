/*
 * Checks how `PagedList` copes with answers that come late, out of order or not at all. Each
 * question is kept in `asked` until a test takes it by name and answers or fails it, so the test
 * decides the order. Most tests start from two loaded pages.
 */
import { expect, it } from 'vitest'
import { type Page, PagedList } from './paged-list'

/** A list whose questions are answered by hand, in any order. */
function listByHand() {
  const asked: {
    name: string
    answer: (rows: string[], hasMore?: boolean) => Promise<void>
    fail: () => Promise<void>
  }[] = []
  // The argument is evaluated first, so the question is settled before the timer is set. The timer
  // fires after the pending promise callbacks, and by then the list has taken in the answer.
  const settled = (_after: unknown) => new Promise<void>(resolve => setTimeout(resolve))
  const ask = (query: string, pageNo: number) =>
    new Promise<Page<string>>((resolve, reject) => {
      asked.push({
        name: `${query} ${pageNo}`,
        answer: (rows, hasMore = true) => settled(resolve({ rows, total: 9, hasMore })),
        fail: () => settled(reject(new Error('断了'))),
      })
    })
  // Takes the question out, so a second one of the same name, such as a retry, can be told from
  // the first.
  const take = (name: string) => {
    const place = asked.findIndex(question => question.name === name)
    return (place >= 0 && asked.splice(place, 1)[0]) || expect.fail(`"${name}" was not asked for.`)
  }
  return { list: new PagedList(ask, row => row, 2, { quiet: true }), asked, take }
}

async function withTwoPages() {
  const { list, asked, take } = listByHand()
  void list.show('a')
  await take('a 1').answer(['1', '2'])
  void list.more()
  await take('a 2').answer(['3', '4'])
  return { list, asked, take }
}

it('drops answers and failures of an earlier search, also of its further page', async () => {
  const { list, take } = await withTwoPages()
  void list.more()
  void list.show('ab')
  void list.show('abc')
  expect(list.state).toMatchObject({ rows: [], busy: 'first' })
  await take('abc 1').answer(['x'])
  await take('a 3').answer(['5'])
  await take('ab 1').fail()
  expect(list.state).toMatchObject({ rows: ['x'], busy: null, failed: null })
})

it('asks for one further page at a time, for a failed one again, and shows no row twice', async () => {
  const { list, asked, take } = await withTwoPages()
  void list.more()
  void list.more()
  await take('a 3').fail()
  expect(list.state).toMatchObject({ failed: 'more', error: '断了' })
  // The failed page was not counted, so this asks for page 3 again.
  void list.more()
  await take('a 3').answer(['4', '5'], false)
  void list.more()
  expect(list.state.rows).toEqual(['1', '2', '3', '4', '5'])
  expect(asked).toEqual([])
})

it('swaps reloaded pages in together, and keeps the old ones when one fails', async () => {
  const { list, take } = await withTwoPages()
  void list.reload()
  await take('a 1').answer(['0', '1'])
  await take('a 2').fail()
  expect(list.state).toMatchObject({ rows: ['1', '2', '3', '4'], failed: 'first' })
  void list.reload()
  // Answered in reverse, yet the rows come in page order.
  await take('a 2').answer(['2', '3'])
  await take('a 1').answer(['0', '1'])
  expect(list.state).toMatchObject({ rows: ['0', '1', '2', '3'], failed: null })
})

it.each([
  ['reload', 'more'],
  ['more', 'reload'],
] as const)('loses neither when %s is overtaken by %s', async (first, second) => {
  const { list, asked, take } = await withTwoPages()
  void list[first]()
  // Emptying `asked` leaves only the second call's questions to `take`. Both orders must ask for
  // pages 1 to 3: the two that stood there and the further one.
  const overtaken = asked.splice(0)
  void list[second]()
  for (const page of [1, 2, 3]) await take(`a ${page}`).answer([`new ${page}`])
  for (const question of overtaken) await question.answer(['old'])
  expect(list.state).toMatchObject({ rows: ['new 1', 'new 2', 'new 3'], busy: null, reloading: false })
})
