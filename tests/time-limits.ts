// These limits only end a test that hangs: whoever waits for something that comes loses nothing by a long one. They are
// many times what a busy machine needs, and tests name none of their own. How fast things are is the business of `bench/`.

/** For one thing that is waited for, which may be the next full minute of the clock. */
export const LONGEST_WAIT_MS = 150_000
export const LONGEST_MODULE_TEST_MS = 180_000
export const LONGEST_JOURNEY_MS = 480_000
