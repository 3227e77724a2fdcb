/*
 * Gives pages the utility service's encryption, decryption, cipher trial and cloud requests,
 * passing values and results through without any change or error handling here.
 */
import { utility } from '../../../common/ipc/channels/system'
import type { UtilityService } from '../../cloud/utility-service'
import { handleFamily } from '../../desktop/handle-family'

export function registerUtilityIpc(service: UtilityService): void {
  handleFamily(utility, {
    encrypt: (_context, value) => service.encrypt(value),
    decrypt: (_context, text) => service.decrypt(text),
    tryCipher: () => service.debugAesRoundTrip(),
    requestCloud: (_context, description) => service.requestHttp(description),
  })
}
