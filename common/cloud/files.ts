import { post } from './endpoint'

export interface UploadRequest {
  /** MIME type; the upload itself must name the same. */
  contentType: string
  type: string
  fileName: string
}

export interface UploadAddress {
  /** Takes the bytes by PUT, without a login. */
  uploadUrl: string
  /** Where the stored file can be read afterwards. */
  downloadUrl: string
}

export const uploadAddress = post<UploadRequest, UploadAddress>('/oss/getUploadUrl')
