/*
 * Registers small families of requests on an in-memory shell and calls them as a page would, to
 * pin down what the wrappers around a handler do. A call may be stopped by the conversation guard
 * or by the argument checks before the handler runs, and what fails is put into words for the
 * page. The handlers keep their state in plain local variables, which show whether a call came
 * through.
 */
import { tmpdir } from 'node:os'
import { expect, it } from 'vitest'
import { z } from 'zod'
import { optional, record, text } from '../../common/ipc/argument-checks'
import {
  checkedRequest,
  checkedSessionRequest,
  operation,
  operations,
  request,
  sessionRequest,
} from '../../common/ipc/contract'
import { createInMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import { handleFamily, handleOperations, sessionGuard } from './handle-family'

const notes = {
  read: request<[id: string], string>('notes:read'),
  rename: request<[id: string, name: string], void>('notes:rename'),
}

it('answers a page with the handler that was registered last', async () => {
  const shell = createInMemoryShell({ userData: tmpdir() })
  installDesktopShell(shell)
  // Each registration makes its own map, so the name read back tells which handler answered.
  const register = () => {
    const names = new Map([['n1', 'Plan']])
    handleFamily(notes, {
      read: (_, id) => names.get(id) ?? expect.fail(`No note ${id}`),
      rename: (_, id, name) => void names.set(id, name),
    })
  }
  register()
  await shell.page.invoke('notes:rename', 'n1', 'Journey')
  expect(await shell.page.invoke('notes:read', 'n1')).toBe('Journey')
  // The handler's own message reaches the page here, unlike the general words that a programming
  // error gets below.
  await expect(shell.page.invoke('notes:read', 'n2')).rejects.toThrow('No note n2')

  register()
  // The rename to Journey lives in the first map; reading Plan again proves that the second
  // handler took over.
  expect(await shell.page.invoke('notes:read', 'n1')).toBe('Plan')
})

it("refuses what is about another account's conversation, wherever its id stands", async () => {
  const shell = createInMemoryShell({ userData: tmpdir() })
  installDesktopShell(shell)
  sessionGuard.install(sessionId => {
    if (sessionId === 'theirs') throw new Error('Session theirs not found')
  })
  // The two requests carry the id in different places: read as its first argument, copy inside an
  // optional object that sessionOf looks into.
  const talks = {
    read: sessionRequest<[], string>('talks:read'),
    copy: request<[name: string, from?: { sessionId: string }], string>('talks:copy', {
      sessionOf: (_name, from) => from?.sessionId,
    }),
  }
  handleFamily(talks, { read: (_, sessionId) => sessionId, copy: (_, name) => name })
  expect(await shell.page.invoke('talks:read', 'mine')).toBe('mine')
  // Without the second argument sessionOf gives undefined, and the call goes through without
  // asking the guard.
  expect(await shell.page.invoke('talks:copy', 'New')).toBe('New')
  // The id is trimmed before the guard sees it, so spaces around it don't get past the comparison.
  await expect(shell.page.invoke('talks:read', ' theirs ')).rejects.toThrow('not found')
  await expect(shell.page.invoke('talks:copy', 'New', { sessionId: 'theirs' })).rejects.toThrow('not found')
  // A list is refused before the guard is asked. That is a TypeError, so the page reads the
  // general message.
  await expect(shell.page.invoke('talks:read', ['theirs'])).rejects.toThrow('程序出错')
})

it('lets no value of another type through to what keeps it', async () => {
  const shell = createInMemoryShell({ userData: tmpdir() })
  installDesktopShell(shell)
  sessionGuard.install(() => {})
  const kept: unknown[] = []
  const keeping = {
    rename: checkedSessionRequest(text, optional(text))<void>('keeping:rename'),
    create: checkedRequest(record<{ name: string; size?: number }>({ name: text }))<void>('keeping:create'),
  }
  handleFamily(keeping, {
    // The rest parameter also collects the session id and any surplus argument, so kept would show
    // whatever slipped through.
    rename: (_, ...names) => void kept.push(names),
    create: (_, { name, size }) => void kept.push([name, size]),
  })
  await shell.page.invoke('keeping:rename', 's1', 'Plan')
  await shell.page.invoke('keeping:create', { name: 'Plan', size: 3 })
  // In turn: the name is missing, the name is an object, the optional third argument is a number,
  // the name inside the record is null, and the record is a plain string.
  const odd = [
    ['keeping:rename', 's1'],
    ['keeping:rename', 's1', { name: 'Plan' }],
    ['keeping:rename', 's1', 'Plan', 7],
    ['keeping:create', { name: null }],
    ['keeping:create', 'Plan'],
  ] as const
  for (const [channel, ...args] of odd) {
    await expect(shell.page.invoke(channel, ...args)).rejects.toThrow('程序出错')
  }
  // Still just the two good calls: none of the five odd ones reached a handler.
  expect(kept).toEqual([
    ['s1', 'Plan'],
    ['Plan', 3],
  ])
})

// The page sends no argument, so note is undefined. The first case then fails on destructuring and
// the second in zod, while the other two ignore the note. Fetch fails on port 1 without needing a
// server.
it.each<[string, (note: { name: string }) => unknown, string]>([
  ['a missing argument', ({ name }) => name, '程序出错'],
  ['data in another form', note => z.string().parse(note), '程序出错'],
  ['a silent server', () => fetch('http://127.0.0.1:1'), '无法连接服务'],
  ['a broken address', () => new URL('no address'), '网址无效'],
])('tells a page of %s in words for people', async (_case, read, text) => {
  const shell = createInMemoryShell({ userData: tmpdir() })
  installDesktopShell(shell)
  const faulty = { read: request<[note: { name: string }], unknown>('notes:read') }
  handleFamily(faulty, { read: (_context, note) => read(note) })
  await expect(shell.page.invoke('notes:read')).rejects.toThrow(text)
})

it('tells requests on one channel apart by their type', async () => {
  const shell = createInMemoryShell({ userData: tmpdir() })
  installDesktopShell(shell)
  // Both operations share the channel named counter, and the type field picks the handler.
  const counter = operations('counter', { add: operation<number, number>(), reset: operation<undefined, number>() })
  let count = 0
  handleOperations(counter, {
    add: (_context, { data }) => {
      count += data
      return count
    },
    reset: () => {
      count = 0
      return count
    },
  })
  expect(await shell.page.invoke('counter', { type: 'add', data: 3 })).toBe(3)
  expect(await shell.page.invoke('counter', { type: 'reset' })).toBe(0)
  // Every object inherits toString, so a plain lookup would find a function; only the handlers'
  // own keys count. A request of undefined is read as the unknown type "undefined". Both get the
  // default answer, null.
  for (const unknown of [{ type: 'toString' }, undefined])
    expect(await shell.page.invoke('counter', unknown)).toBeNull()
})
