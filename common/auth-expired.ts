/** Codes in a cloud reply's body that say that the login has expired. */
export const isAuthExpiredCode = (code: unknown): boolean =>
  code === 'login_time_out' || code === 10013 || code === '10013'
