import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { OptionType } from '../../../common/apps/task-document'
import { call } from '../../shell/bridge/call'
import { appToast } from '../../shell/feedback/toast'
import { flowStore } from '../model/flow-store'
import { fieldNamesOf } from '../model/node-rules'
import { taskStore } from '../model/task-store'
import { outline } from '../testing/flows'
import { wsStore } from './picker-link'

vi.mock('../../shell/bridge/call')
vi.mock('../../shell/feedback/toast')

const pick = (type: string, more: object = {}) => wsStore.handleMessage({ type, xpath: '//a', ...more })
const field = (name: string, value = '') => ({ name, exampleValues: [{ num: 0, value }] })

beforeEach(() => taskStore.reset())

it.each([
  [
    'batchInputText',
    { value: 'a\nb' },
    '循环输入文字(输入文字)',
    [
      { loopType: 3, textList: 'a\nb' },
      { useLoop: true, xpath: '//a' },
    ],
  ],
  [
    'loopClickEvery',
    { loopType: 2, pathList: ['/a', '/b'] },
    '循环点击每个元素(点击元素)',
    [
      { loopType: 2, pathList: '/a\n/b' },
      { newTab: 1, xpath: '' },
    ],
  ],
  [
    'loopClickSingle',
    { content: ` ${'页'.repeat(20)}` },
    `循环点击：${'页'.repeat(15)}...(点击元素)`,
    [{}, { useLoop: true }],
  ],
  ['openPage', { url: 'https://a.example', history: 0 }, '打开网页', [{ links: 'https://a.example', history: 0 }]],
  ['singleCollect', { parameters: 'nonsense' }, '', []],
  ['constructor', {}, '', []],
])('makes steps of %s', (type, message, steps, parameters) => {
  pick(type, message)
  expect(outline()).toBe(steps)
  expect(flowStore.state.nodeList.slice(1).map(node => node.parameters)).toMatchObject(parameters)
})

it('turns pages around the nearest loop, and only there', () => {
  pick('multiCollectWithPattern')
  flowStore.addElement(OptionType.IF_CONDITION)
  pick('loopClickNextPage', { lastAction: 'multiCollectWithPatternWithLoop' })
  pick('loopClickNextPage', { lastAction: 'loopClickNextPageWithLoop' })
  expect(outline()).toBe(
    '循环点击下一页(循环采集数据(提取数据 判断条件(无条件 无条件)) 点击元素) 循环点击下一页(点击元素)',
  )
})

it('turns the pages of a list whose items are read in another tab', () => {
  pick('loopClickEvery', { tabIndex: 0 })
  pick('multiCollectWithPattern', { tabIndex: 1 })
  pick('loopClickNextPage', { tabIndex: 0, lastAction: 'loopClickEveryWithLoop' })
  expect(outline()).toBe('循环点击下一页(循环点击每个元素(点击元素 循环采集数据(提取数据)) 点击元素)')
})

it('turns the pages of the list that stands before a pick taken back', () => {
  pick('multiCollectWithPattern', { loopType: 1 })
  pick('singleClick')
  flowStore.deleteElement(3)
  pick('loopClickNextPage', { loopType: 0, lastAction: 'singleClick' })
  expect(outline()).toBe('循环点击下一页(循环采集数据(提取数据) 点击元素)')
})

it('works on the items of a loop that is there, and reads each into one row', () => {
  const list = { xpath: '//li', loopType: 1 }
  pick('multiCollectWithPattern', list)
  pick('loopClickEvery', { ...list, part: '/a', isLoopAround: true })
  pick('inputText', { xpath: '//input', useLoop: true })
  pick('singleCollect', { parameters: [field('重量')] })
  expect(outline()).toBe('循环采集数据(提取数据 点击元素 输入文字 提取数据)')
  expect(flowStore.state.nodeList.slice(1).map(({ parameters }) => parameters)).toMatchObject([
    { xpath: '//li' },
    { newLine: 0 },
    { xpath: '/a', useLoop: true },
    { xpath: '//input', useLoop: false, relative: true },
    { newLine: 1 },
  ])
})

it('adds fields to the open step under names of their own, and leaves Excel when one is too long', () => {
  taskStore.setRunConfig({ outputFormat: 'xlsx' })
  pick('singleCollect', { parameters: [field('字段1', 'x'.repeat(600))] })
  expect(taskStore.state.runConfig.outputFormat).toBe('xlsx')
  pick('singleCollect', { parameters: [field('字段1', 'x'.repeat(600)), field('字段2', 'x'.repeat(30_000))] })
  expect(outline()).toBe('提取数据')
  expect([...fieldNamesOf(flowStore.state.nodeList)]).toEqual(['字段1', '字段2', '字段3'])
  expect(taskStore.state.runConfig.outputFormat).toBe('csv')
})

it('reads a field that is picked after a click behind that click', () => {
  pick('singleCollect', { parameters: [field('字段1')] })
  pick('loopClickEvery')
  pick('singleCollect', { parameters: [field('字段2')] })
  expect(outline()).toBe('提取数据 循环点击每个元素(点击元素 提取数据)')
})

describe('the link', () => {
  /** What the main process and the designer server got, in order. */
  let events: string[]
  let sockets: FakeSocket[]
  let browserAnswer: object

  class FakeSocket {
    static OPEN = 1
    readyState = 0
    onopen?: () => void
    onclose?: () => void
    constructor() {
      sockets.push(this)
      setTimeout(() => {
        this.readyState = 1
        this.onopen?.()
      })
    }
    send = (frame: string) => events.push(`frame ${JSON.parse(frame).type}`)
    close() {
      this.readyState = 3
      setTimeout(() => this.onclose?.())
    }
  }

  async function tryIn(partner: string) {
    taskStore.setWorkspaceList([{ wkpCode: partner, wkpName: partner, ownerDir: `/${partner}` }])
    taskStore.setCurrentWkpDir(`/${partner}/chromeUserData`)
    events = []
    void wsStore.trialRun(flowStore.addElement(OptionType.CLICK_ELEMENT))
    await vi.advanceTimersByTimeAsync(10_000)
    return events.join(', ')
  }

  beforeEach(() => {
    events = []
    sockets = []
    browserAnswer = { status: 'success' }
    vi.useFakeTimers()
    vi.stubGlobal('WebSocket', FakeSocket)
    vi.mocked(call).mockImplementation(async ({ channel }) => {
      if (channel.endsWith('close-flowchart')) {
        await new Promise(resolve => setTimeout(resolve, 500))
        for (const socket of sockets) socket.close()
        events.push('closed')
      }
      if (channel.endsWith('run-browser')) events.push('browser')
      return { ...browserAnswer, installed: true } as never
    })
    wsStore.connect()
    return vi.advanceTimersByTimeAsync(10).then(() => {})
  })

  afterEach(async () => {
    wsStore.disconnect()
    await vi.advanceTimersByTimeAsync(10_000)
    expect(sockets.filter(({ readyState }) => readyState !== 3)).toEqual([])
    vi.useRealTimers()
  })

  it("closes the first partner's Chrome before it tries a step as another", async () => {
    expect(await tryIn('a')).toBe('browser, frame 4')
    expect(await tryIn('b')).toBe('closed, browser, frame 0, frame 4')
  })

  it('lets a new visit wait until the last one has closed its Chrome', async () => {
    wsStore.disconnect()
    wsStore.connect()
    expect(await tryIn('a')).toBe('closed, browser, frame 0, frame 4')
    expect(sockets).toHaveLength(2)
  })

  it('waits for a lost socket, and says why Chrome did not open', async () => {
    sockets[0]?.close()
    await vi.advanceTimersByTimeAsync(10)
    expect(await tryIn('a')).toBe('browser, frame 0, frame 4')
    browserAnswer = { status: 'error', message: '端口被占用' }
    expect(await tryIn('a')).toBe('browser')
    expect(appToast.error).toHaveBeenCalledWith('端口被占用')
  })
})
