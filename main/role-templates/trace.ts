import { createLogger } from '../logging/debug-logger'

/** Prompts and folders go into its lines only as hashes. */
export const trace = createLogger('digital-human:template')
