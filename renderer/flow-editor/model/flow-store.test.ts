/*
 * Puts the shared flow store through its edits and checks the resulting tree, mostly through the
 * one line of text that `outline` makes of it. All tests use the same store, so a reset before
 * each one leaves just the root, in slot 0. New nodes take the next free slot, which is why plain
 * numbers can name them below.
 */
import { beforeEach, expect, it } from 'vitest'
import { OptionType as Option, type TaskFlowNode } from '../../../common/apps/task-document'
import { outline } from '../testing/flows'
import { flowStore } from './flow-store'
import { getFinalXPath } from './node-rules'

const add = (title: string, option: Option = Option.CLICK_ELEMENT, parameters = {}) => {
  const node = flowStore.addElement(option, parameters)
  flowStore.updateNodeTitle(node.index, title)
  return node
}

beforeEach(() => flowStore.reset())

// B lies under two conditions, which the search for its loop climbs over, so '/i' is joined to
// both paths of L. Slot 99 doesn't exist as a parent, and Z still lands at the end.
it('adds behind the last step, into a new loop and into the first branch of a new condition', () => {
  add('A')
  add('L', Option.LOOP, { loopType: 2, pathList: '//a\n//b' })
  add('K', Option.IF_CONDITION)
  add('M', Option.IF_CONDITION)
  const deep = add('B')
  expect(outline()).toBe('A L(K(无条件(M(无条件(B) 无条件)) 无条件))')
  expect(deep.isInLoop).toBe(true)
  expect(getFinalXPath('/i', true, flowStore.getTrialRunParentNode(deep))).toBe('//a/i\n//b/i')

  flowStore.setInsertPosition(99, 0)
  add('Z')
  expect(outline()).toMatch(/ Z$/)
})

// Places count from 0 and -1 means the front. B, in slot 2, is at place 1: behind itself or behind
// A it stays where it is.
it.each([
  [1, 2, 'B C A D'],
  [4, -1, 'D A B C'],
  [2, 1, 'A B C D'],
  [2, 0, 'A B C D'],
])('moves slot %i behind place %i', (index, position, moved) => {
  for (const title of 'ABCD') add(title)
  flowStore.moveElement(index, 0, position)
  expect(outline()).toBe(moved)
})

// L has slot 1, K slot 2 and its branches 3 and 4. `toBe` demands the very same list afterwards,
// not just an equal one. With a third branch in slot 5, one may go.
it('refuses what would break the tree', () => {
  const loop = add('L', Option.LOOP)
  const condition = add('K', Option.IF_CONDITION)
  const before = flowStore.state.nodeList
  flowStore.moveElement(loop.index, loop.id, -1)
  flowStore.moveElement(loop.index, flowStore.state.insertPosition.parentId, -1)
  flowStore.moveBranchUp(3)
  flowStore.moveBranchDown(4)
  flowStore.copyElement(loop.index)
  flowStore.pasteElement()
  expect([flowStore.deleteElement(3), flowStore.deleteElement(0)]).toEqual([false, false])
  expect(flowStore.state.nodeList).toBe(before)

  flowStore.addConditionBranch(condition.index)
  flowStore.updateNodeTitle(5, 'X')
  flowStore.moveBranchUp(5)
  expect(flowStore.deleteElement(3)).toBe(true)
  expect(outline()).toBe('L(K(X 无条件))')
})

// The deleted loop and its B keep slots 2 and 3 with the id -1; the copies take slots 4 and 5.
it('deletes with all that lies below, and pastes copies of their own', () => {
  const original = add('A')
  const loop = add('L', Option.LOOP)
  add('B')
  flowStore.deleteElement(loop.index)
  flowStore.copyElement(original.index)
  flowStore.pasteElement()
  flowStore.pasteElement()
  const { nodeList } = flowStore.state
  expect(nodeList.map(({ id }) => id)).toEqual([0, 1, -1, -1, 2, 3])
  expect(new Set(nodeList.map(({ uid }) => uid)).size).toBe(6)
})

// In the ring, node 1 names itself as its own child.
it.each([
  ['no root', []],
  [
    'a ring',
    [
      { option: 0, sequence: [1] },
      { option: 8, sequence: [1] },
    ],
  ],
])('refuses a graph with %s', (_fault, graph) => {
  add('A')
  expect(() => flowStore.loadTask(graph as TaskFlowNode[])).toThrow()
  expect(outline()).toBe('A')
})
