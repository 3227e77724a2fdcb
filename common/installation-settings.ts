/** What a page must know of this installation before its first request. */
export interface InstallationSettings {
  cloudApiUrl: string
  accountKey: string
  accountIv: string
  partnerIconUrls: string[]
  appIconUrls: string[]
  chromeDownloadUrl: string
  storeDownloadSign: string
  /** Whether the page draws its own window buttons. */
  framelessWindow: boolean
}
