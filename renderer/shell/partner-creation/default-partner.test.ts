/*
 * Checks how a first partner is provisioned, using fake steps, and how simultaneous callers share
 * one run. By default the fakes describe a user without partners for whom each step succeeds; a
 * case overrides just the steps it is about.
 */
import { expect, it, vi } from 'vitest'
import {
  createDefaultDigitalHumanEnsurer,
  type ProvisioningSteps,
  provisionDefaultDigitalHuman,
} from './default-partner'

const steps = (fields: Partial<ProvisioningSteps>) => ({
  listPartners: vi.fn(async (_force?: boolean) => [] as { wkpCode: string }[]),
  createFolder: vi.fn(async () => 'folder'),
  createWorkspace: vi.fn(async () => ' W1 '),
  createInstance: vi.fn(async () => {}),
  prepareRuntime: vi.fn(async () => {}),
  ...fields,
})

it('makes a partner only for a user without any', async () => {
  // The blank code is passed over, so W7 is taken and no folder is made.
  const owner = steps({ listPartners: async () => [{ wkpCode: ' ' }, { wkpCode: 'W7' }] })
  expect(await provisionDefaultDigitalHuman(owner)).toEqual({ created: false, wkpCode: 'W7' })
  expect(owner.createFolder).not.toHaveBeenCalled()

  const newcomer = steps({})
  expect(await provisionDefaultDigitalHuman(newcomer)).toEqual({ created: true, wkpCode: 'W1' })
  expect(newcomer.prepareRuntime).toHaveBeenCalledWith('W1', { created: true })
  await expect(provisionDefaultDigitalHuman(steps({ createWorkspace: async () => '' }))).rejects.toThrow('未返回')
})

it('goes on when only the answer to the creation was lost', async () => {
  const createInstance = () => Promise.reject(new Error('timeout'))
  // Only the forced list shows W1: the first look leads to a creation, and the look after the
  // timeout finds it.
  const listPartners = async (force?: boolean) => (force ? [{ wkpCode: 'W1' }] : [])
  expect(await provisionDefaultDigitalHuman(steps({ createInstance, listPartners }))).toMatchObject({ created: true })
  // Here even the forced list stays empty, so the creation's own error comes through.
  await expect(provisionDefaultDigitalHuman(steps({ createInstance }))).rejects.toThrow('timeout')
})

it('runs once for all who ask together, and again after a failure', async () => {
  const run = vi.fn(() => Promise.reject(new Error('offline')))
  const ensure = createDefaultDigitalHumanEnsurer(run)
  await Promise.allSettled([ensure(), ensure()])
  expect(run).toHaveBeenCalledTimes(1)
  await expect(ensure()).rejects.toThrow('offline')
  expect(run).toHaveBeenCalledTimes(2)
})
