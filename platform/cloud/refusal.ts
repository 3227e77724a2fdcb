/** A request that is not carried out. The user reads the message. */
export class Refusal extends Error {
  constructor(
    message: string,
    readonly code = 'refused',
  ) {
    super(message)
  }
}

export const loginExpired = (): Refusal => new Refusal('登录已过期，请重新登录。', 'login_time_out')
