import { decryptBase64ToJson, encryptJsonToBase64 } from '../../platform/payload-cipher'
import { pageSettings } from '../config/endpoints'

/** The payload cipher with the installation's own key, which cloud and executor share. */
export const pythonTask = {
  encrypt(data: unknown, noCompress = false): string {
    const { accountKey, accountIv } = pageSettings()
    return encryptJsonToBase64(data, accountKey, accountIv, noCompress)
  },
  decrypt(text: string, noCompress = false): string {
    const { accountKey, accountIv } = pageSettings()
    return decryptBase64ToJson(text, accountKey, accountIv, noCompress)
  },
}
