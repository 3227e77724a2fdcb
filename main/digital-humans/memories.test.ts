/*
 * Tests both memory services against the database of a runtime fixture, which is made for each
 * test and removed after it. The session set up first supplies the partner and the workspace that
 * own the memories. The tests then write through the services and check order, limits, confidence
 * and the notices left in the outbox.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { ProjectMemoryService, RoleMemoryService } from './memories'
import { createRuntimeFixture } from './runtime/testing'

let runtime: ReturnType<typeof createRuntimeFixture>
let roles: RoleMemoryService
beforeEach(() => {
  runtime = createRuntimeFixture()
  runtime.service.ensureSession({ sessionId: 's1', workspaceId: 'ws', workspaceRoot: '/partner' })
  // Clears the events left by the setup, so that the last test can compare the whole table.
  runtime.exec('DELETE FROM outbox_events')
  roles = new RoleMemoryService(runtime.database, runtime.clock)
})
afterEach(() => runtime.remove())

const write = (content: string, fields: Partial<Parameters<RoleMemoryService['writeMemory']>[0]> = {}) =>
  roles.writeMemory({ ownerId: 'dh-s1', kind: 'note', content, ...fields })

it('finds memories by what they say and where they come from, newest first', () => {
  write('Likes TEA', { source: { sessionId: 's1', taskId: 't' } })
  write('茶 at four', { kind: 'plan', confidence: 0.5 })
  write('No tea on Sundays', { roleInstanceId: 'role-s1' })
  const found = (filter: Parameters<RoleMemoryService['query']>[1]) =>
    roles.query('dh-s1', filter).map(({ content }) => content)
  // Both memories contain the one piece asked for, so age decides between them.
  expect(found({ textIncludes: ' tea ' })).toEqual(['No tea on Sundays', 'Likes TEA'])
  expect(found({ textIncludes: '茶' })).toEqual(['茶 at four'])
  // "No tea on Sundays" contains two of the three words and leads. The others contain one each, so
  // the newer comes first.
  expect(found({ textIncludes: 'sundays four tea' })).toEqual(['No tea on Sundays', '茶 at four', 'Likes TEA'])
  expect(found({ sourceSessionId: 's1' })).toEqual(['Likes TEA'])
  // Filters are combined: the memory of task t exists, but it is a note.
  expect(found({ sourceTaskId: 't', kind: 'plan' })).toEqual([])
  // The plan has 0.5 and drops out. The other two were given no confidence and have 0.8.
  expect(found({ minConfidence: 0.6 })).toHaveLength(2)
  // A negative limit gives nothing, a fraction is cut off, and NaN counts as no limit given, so
  // all three come back.
  expect([0, -1, 2.9, Number.NaN].map(limit => found({ limit }).length)).toEqual([0, 0, 2, 3])
  expect(roles.query('dh-s1').map(({ owner }) => owner.roleInstanceId)).toEqual(['role-s1', undefined, undefined])
  write('用户喜欢喝龙井茶')
  write('用户住在杭州')
  // The memory written last is newer, so this order shows that shared pieces weigh more than age.
  expect(found({ textIncludes: '他喜欢喝什么茶？' })[0]).toBe('用户喜欢喝龙井茶')
})

it.each([
  [1.5, 1],
  [-0.2, 0],
  [Number.NaN, 0.8],
])('takes the confidence %d as %d', (given, stored) => {
  expect(write('a', { confidence: given }).confidence).toBe(stored)
})

it('stores a memory together with its notice, or neither', () => {
  const projects = new ProjectMemoryService(runtime.database, runtime.clock)
  const { id } = projects.writeMemory({ workspaceId: 'ws', kind: 'note', content: 'a' })
  expect(() => write(' ')).toThrow('Role memory content is required')
  expect(() => write('a'.repeat(4001))).toThrow('at most 4000 characters')
  // This one passes the checks on the text and is refused by the database, which knows no such
  // owner.
  expect(() => write('a', { ownerId: 'nobody' })).toThrow('FOREIGN KEY')
  expect(projects.query('ws')).toMatchObject([{ id, owner: { workspaceId: 'ws' }, content: 'a' }])
  expect(roles.query('dh-s1')).toEqual([])
  const notice = { memoryId: id, ownerKind: 'workspace', workspaceId: 'ws', kind: 'note' }
  // The exact list proves that the three refused writes left no notice. The payload is compared as
  // text, so the order of its keys counts.
  expect(runtime.rows('SELECT event_type, payload_json FROM outbox_events')).toEqual([
    ['memory.written', JSON.stringify(notice)],
  ])
})
