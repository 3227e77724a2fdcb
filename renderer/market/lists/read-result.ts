import type { CloudResponse } from '../../../common/cloud/endpoint'

/** What the cloud has answered. A refusal fails with the cloud's own words, else with the given ones. */
export function readResult<R>({ code, msg, result }: CloudResponse<R>, failure: string): R {
  if (code !== 'success') throw new Error(msg || failure)
  if (result === undefined || result === null) throw new Error(failure)
  return result
}
