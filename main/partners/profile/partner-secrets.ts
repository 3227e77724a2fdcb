import { openText, sealText } from '../../config/credentials/sealed-text'
import { log } from '../../logging/product-log'
import type { FileAsset, FileAssetService } from '../../store/file-assets/file-asset-service'
import { parseJsonRecord } from '../../store/stored-values'

/** Where a secret lies: a file of its own in the storage area "security", with one field. */
export interface SecretPlace {
  relativePath: string
  field: string
}

export const channelSecretPlace = (workspaceId: string, channelType: string): SecretPlace => ({
  relativePath: `channels/${storageId(workspaceId)}/${storageId(channelType)}.json`,
  field: 'clientSecret',
})

export const parsingTokenPlace = (workspaceId: string): SecretPlace => ({
  relativePath: `knowledge/${storageId(workspaceId)}/cloud-parsing.json`,
  field: 'accessToken',
})

/** An id that becomes a part of a path. */
export function storageId(value: string): string {
  const id = value.trim()
  if (!/^[A-Za-z0-9][\w.-]*$/.test(id)) throw new Error(`Unsafe storage id: ${value}`)
  return id
}

/** The secrets that belong to partners, each sealed for this machine. An empty text stands for no secret. */
export class PartnerSecrets {
  constructor(private readonly files: FileAssetService) {}

  /** A secret that can't be read counts as none: the user enters it again, and everything else goes on. */
  read(place: SecretPlace): string {
    const file = this.find(place)
    if (!file) return ''
    try {
      const secret = parseJsonRecord('secret', Buffer.from(this.files.read(file.id)).toString())[place.field]
      return typeof secret === 'string' ? openText(secret) : ''
    } catch (error) {
      // Only the kind of error: the text of a parse error can quote the file.
      const reason = error instanceof Error ? error.name : 'unknown'
      log.warn('[workspace-session] a stored secret cannot be read and has to be entered again', {
        file: place.relativePath,
        reason,
      })
      return ''
    }
  }

  /**
   * Gives the id of the secret's file, or null for an empty secret, whose file the caller then removes. A secret that
   * stays the same is not written, so a file that can't be read at the moment survives changes of other fields.
   */
  save(place: SecretPlace, secret: string): string | null {
    const text = secret.trim()
    if (text === this.read(place)) return this.find(place)?.id ?? null
    if (!text) return null
    const { id } = this.files.write({
      storageArea: 'security',
      relativePath: place.relativePath,
      mimeType: 'application/json',
      data: JSON.stringify({ [place.field]: sealText(text) }),
      replace: true,
    })
    return id
  }

  remove(place: SecretPlace): void {
    const file = this.find(place)
    if (file) this.files.delete(file.id)
  }

  private find({ relativePath }: SecretPlace): FileAsset | undefined {
    const file = this.files.findByPath('security', relativePath)
    return file?.status === 'available' ? file : undefined
  }
}
