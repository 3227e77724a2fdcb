/** Whether the server refused the credentials. Its status is often missing from the text. */
export const isRejection = (error: unknown): boolean =>
  error instanceof Error &&
  (/\b(401|403|unauthori[sz]ed)\b/i.test(error.message) ||
    ('code' in error && (error.code === 401 || error.code === 403)) ||
    isRejection(error.cause))
