/*
 * Checks the layout through the real flowStore: steps are added there, laid out, and compared by
 * place and by line. Two tests pin down small flows with a loop and with a condition, one looks
 * for overlaps in 200 grown flows, and the last checks that unchanged objects are reused. All
 * tests share the one store, so each has to set up its own flow first.
 */
import { expect, it } from 'vitest'
import { OptionType } from '../../../common/apps/task-document'
import { flowStore } from '../model/flow-store'
import { growRandomFlow } from '../testing/flows'
import { isInsertableEdgeRole, routeEdge } from './edge-look'
import { buildFlowGraph, handlesOf } from './flow-graph'
import { layoutFlowGraph } from './layout'

type Place = Record<'x' | 'y', number>

/**
 * Options are added one after another at the store's current insertion point, so a click that
 * follows a loop lands in the loop's body. The reset removes what an earlier test left.
 */
function layOut(...options: OptionType[]) {
  flowStore.reset()
  for (const option of options) flowStore.addElement(option)
  const { edges } = layoutFlowGraph(flowStore.state.nodeList)
  const { nodes } = buildFlowGraph(flowStore.state.nodeList)
  return {
    /** The middle of each card's upper edge. */
    places: nodes.map(({ position: { x, y }, width = 0 }) => ({ x: x + width / 2, y })),
    edges: edges.map(({ role, parentId, position }) => `${role} ${parentId},${position}`),
  }
}

it('puts the body of a loop beside it', () => {
  const { places, edges } = layOut(OptionType.OPEN_PAGE, OptionType.LOOP, OptionType.CLICK_ELEMENT)
  // Relies on the order in which the layout adds nodes: the start, then each step before its body,
  // then the end.
  const [start, page, loop, body, end] = places as [Place, Place, Place, Place, Place]
  expect(new Set([start.x, page.x, loop.x, end.x]).size).toBe(1)
  expect(body.x).toBeGreaterThan(loop.x)
  expect(places).toEqual(places.toSorted((one, other) => one.y - other.y))
  // A line is added once both of its ends are placed, so those inside the loop come before the one
  // leading to it. In "2,-1" the loop has id 2 and -1 is the front of its body.
  expect(edges).toEqual(['loop-entry 2,-1', 'loop-back 2,0', 'main 0,0', 'start-main 0,-1', 'end-main 0,1'])
})

it('puts branches side by side, and leads from each to its first step', () => {
  const [, condition, yes, no] = layOut(OptionType.IF_CONDITION).places as [Place, Place, Place, Place]
  expect(yes.y).toBe(no.y)
  expect(yes.y).toBeGreaterThan(condition.y)
  // Two plain branches stand 260 apart, at -130 and +130 from the condition.
  expect(condition.x - yes.x).toBe(no.x - condition.x)
  expect(yes.x).toBeLessThan(no.x)
  // The first five lines are those of the condition. Branch 2 holds the click and ends at position
  // 0; branch 3 is empty, so its end is -1.
  expect(layOut(OptionType.IF_CONDITION, OptionType.CLICK_ELEMENT).edges.slice(0, 5)).toEqual([
    'branch-entry 1,0',
    'main 2,-1',
    'branch-entry 1,1',
    'branch-exit 2,0',
    'branch-exit 3,-1',
  ])
})

it('lets no card and no "+" cover another, in any flow', () => {
  for (let seed = 0; seed < 200; seed++) {
    growRandomFlow(seed, 16)
    const { nodes, edges } = buildFlowGraph(flowStore.state.nodeList)
    const pointOf = (id: string, side?: string | null) => {
      const { position, type } = nodes.find(node => node.id === id) ?? expect.fail('A line leads nowhere.')
      const handle = (type && handlesOf(type).find(({ id }) => id === side)) ?? expect.fail('A handle is missing.')
      return { x: position.x + handle.x, y: position.y + handle.y }
    }
    const buttons = edges.flatMap(({ data, source, sourceHandle, target, targetHandle }) => {
      if (!data || !isInsertableEdgeRole(data.edgeRole)) return []
      const { x, y } = routeEdge(data.edgeRole, pointOf(source, sourceHandle), pointOf(target, targetHandle)).button
      // The button is taken as a square of 24 around its point, hence 12 off each way.
      return { x: x - 12, y: y - 12, width: 24, height: 24 }
    })
    const boxes = [...nodes.map(({ position, width = 0, height = 0 }) => ({ ...position, width, height })), ...buttons]
    // The comparisons are strict, so boxes that merely touch don't count as covering each other.
    const covered = boxes.filter(a =>
      boxes.some(
        b => a !== b && a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height,
      ),
    )
    expect(covered, `seed ${seed}`).toEqual([])
  }
})

it('hands over all but the edited card as the same objects', () => {
  growRandomFlow(1, 10)
  const before = buildFlowGraph(flowStore.state.nodeList)
  flowStore.updateNodeTitle(1, '改名')
  const after = buildFlowGraph(flowStore.state.nodeList, before)
  // toBe asks for the very same array: a new title moves nothing, so no line may be remade.
  expect(after.edges).toBe(before.edges)
  expect(after.nodes.filter(node => !before.nodes.includes(node)).map(({ data }) => data.flowNode?.title)).toEqual([
    '改名',
  ])
})
