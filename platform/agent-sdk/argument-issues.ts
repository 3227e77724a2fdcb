import type { z } from 'zod'

const MOST_ISSUES = 20

/** What a model is told of its wrong arguments. A long list may be wrong in each of its entries. */
export const firstIssues = ({ issues }: z.ZodError): z.core.$ZodIssue[] => issues.slice(0, MOST_ISSUES)
