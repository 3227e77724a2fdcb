/*
 * Follows questions from asking to answer, with a plain array in place of the dialog.
 */
import { expect, it } from 'vitest'
import {
  approveConfirmRequest,
  type ConfirmRequest,
  cancelConfirmRequest,
  confirm,
  registerConfirmPresenter,
} from './confirm-requests'

it('hands early questions over in their order and settles each with its own answer', async () => {
  const seen: ConfirmRequest[] = []
  // No presenter is registered yet, so these two wait in the queue until registration hands them
  // over.
  const first = confirm({ title: 'first' })
  const second = confirm({ title: 'second' })
  const unregister = registerConfirmPresenter(request => seen.push(request))
  const third = confirm({ title: 'third', onConfirm: () => Promise.reject(new Error('locked')) })
  expect(seen.map(({ options }) => options.title)).toEqual(['first', 'second', 'third'])

  const [one, two, three] = seen as [ConfirmRequest, ConfirmRequest, ConfirmRequest]
  await approveConfirmRequest(one)
  cancelConfirmRequest(two)
  // The failed work leaves the third promise unsettled, so the cancel after it can still answer
  // false.
  await expect(approveConfirmRequest(three)).rejects.toThrow('locked')
  cancelConfirmRequest(three)
  expect(await Promise.all([first, second, third])).toEqual([true, false, false])

  unregister()
  // Without a presenter this question stays queued and its promise pending; awaiting it would hang
  // the test.
  void confirm({ title: 'waits' })
  expect(seen).toHaveLength(3)
})
