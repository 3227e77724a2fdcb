/*
 * Checks a request to upload a file, then has `Files` expect it and answers with the result.
 */
import { z } from 'zod'
import { uploadAddress } from '../../../common/cloud/files'
import type { Files } from '../files'
import { type Route, route } from '../route'

/**
 * The content type may carry parameters, as in `text/html;charset=utf-8`.
 */
const Upload = z.object({
  contentType: z.string().regex(/^[\w.+-]+\/[\w.+-]+(;.*)?$/),
  type: z.enum(['assets', 'dh_bundle', 'app_schema']),
  fileName: z.string(),
})

export const fileRoutes = (files: Files): Route[] => [
  route(uploadAddress, Upload, ({ contentType, fileName }) => files.expectUpload(contentType, fileName)),
]
