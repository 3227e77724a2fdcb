import { openText, sealText } from '../config/credentials/sealed-text'
import { log } from '../logging/product-log'
import type { FileAssetService } from '../store/file-assets/file-asset-service'

const PLACE = { storageArea: 'security', relativePath: 'auth/remembered-password' } as const

/** The password that the sign-in form fills in, sealed for this machine. */
export class RememberedPassword {
  constructor(private readonly files: FileAssetService) {}

  /** One that can't be read counts as none: the user types it again. */
  read(): string | null {
    const file = this.find()
    if (!file) return null
    try {
      return openText(Buffer.from(this.files.read(file.id)).toString('utf8'))
    } catch (error) {
      log.warn('The remembered password cannot be read:', error instanceof Error ? error.message : error)
      return null
    }
  }

  write(password: string): void {
    this.files.write({ ...PLACE, data: sealText(password), replace: true })
  }

  remove(): void {
    const file = this.find()
    if (file) this.files.delete(file.id)
  }

  private find() {
    const file = this.files.findByPath(PLACE.storageArea, PLACE.relativePath)
    return file?.status === 'available' ? file : undefined
  }
}
