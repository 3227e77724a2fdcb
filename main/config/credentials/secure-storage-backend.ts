import { randomBytes } from 'node:crypto'
import { mkdir, readFile, rename } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { debug } from '../../logging/debug-logger'
import { log } from '../../logging/product-log'
import { writeFileAtomic } from '../../store/atomic-write'
import { SALT_SIZE } from './credential-cipher'
import { type CredentialDocument, openCredentialFile, sealCredentialFile } from './credential-file'
import { accountToCredentialId, type CredentialId, credentialIdToAccount, type StoredCredential } from './credential-id'

export type CredentialFilter = Partial<Pick<CredentialId, 'type' | 'workspaceId'>>

/** What is known of the file in use. */
interface OpenFile {
  path: string
  document?: CredentialDocument
  salt?: Buffer
  /** The file exists but can't be opened: the next write must not destroy it. */
  isUnreadable: boolean
  /** The disk or the system refused to read it for the moment. Its content may be sound. */
  failure?: unknown
}

export function resolveSecurityHome(): string {
  const folder = process.env.KORVANE_SECURITY_HOME
  if (!folder?.trim()) throw new Error('KORVANE_SECURITY_HOME is required for secure credential storage')
  return folder
}

/** Keeps all secrets in one encrypted file that only this machine can open. */
export class SecureStorageBackend {
  readonly name = 'secure-storage'
  #file: OpenFile | undefined
  #lastOperation: Promise<unknown> = Promise.resolve()

  get(id: CredentialId): Promise<StoredCredential | null> {
    return this.#inTurn(async () => {
      const { document } = await this.#open()
      const credential = document?.credentials[credentialIdToAccount(id)]
      return credential ? { ...credential } : null
    })
  }

  set(id: CredentialId, credential: StoredCredential): Promise<void> {
    return this.#inTurn(async () => {
      const file = await this.#open()
      const account = credentialIdToAccount(id)
      await this.#save(file, { ...file.document?.credentials, [account]: { ...credential } })
    })
  }

  /** Answers whether there was such a credential. */
  delete(id: CredentialId): Promise<boolean> {
    return this.#inTurn(async () => {
      const file = await this.#open()
      const account = credentialIdToAccount(id)
      if (!file.document || !Object.hasOwn(file.document.credentials, account)) return false
      const { [account]: _deleted, ...others } = file.document.credentials
      await this.#save(file, others)
      return true
    })
  }

  list(filter: CredentialFilter = {}): Promise<CredentialId[]> {
    return this.#inTurn(async () => {
      const { document } = await this.#open()
      return Object.keys(document?.credentials ?? {})
        .map(accountToCredentialId)
        .filter(id => id !== undefined)
        .filter(id => !filter.type || id.type === filter.type)
        .filter(id => !filter.workspaceId || id.workspaceId === filter.workspaceId)
    })
  }

  /** Two writes in quick succession would otherwise start from the same document, and one secret would be lost. */
  #inTurn<T>(operation: () => Promise<T>): Promise<T> {
    const result = this.#lastOperation.then(operation)
    this.#lastOperation = result.catch(() => undefined)
    return result
  }

  async #open(): Promise<OpenFile> {
    const path = join(resolveSecurityHome(), 'credentials.enc')
    if (this.#file?.path === path && this.#file.document) return this.#file
    const wasUnreadable = this.#file?.isUnreadable
    this.#file = await readCredentialFile(path)
    if (this.#file.isUnreadable && !wasUnreadable) {
      log.warn(
        `[SecureStorage] ${path} is damaged or belongs to another user or machine. Its secrets have to be entered again.`,
      )
    }
    return this.#file
  }

  async #save(file: OpenFile, credentials: CredentialDocument['credentials']): Promise<void> {
    if (file.failure) throw file.failure
    const now = Date.now()
    const metadata = { createdAt: file.document?.metadata.createdAt ?? now, updatedAt: now }
    const document = { ...file.document, version: 1, credentials, metadata }
    const salt = file.salt ?? randomBytes(SALT_SIZE)
    const data = sealCredentialFile(document, salt)
    await mkdir(dirname(file.path), { recursive: true, mode: 0o700 })
    if (file.isUnreadable) {
      await rename(file.path, `${file.path}.unreadable-${now}`)
      file.isUnreadable = false
    }
    await writeFileAtomic(file.path, data, { mode: 0o600 })
    this.#file = { path: file.path, document, salt, isUnreadable: false }
  }
}

async function readCredentialFile(path: string): Promise<OpenFile> {
  let data: Buffer
  try {
    data = await readFile(path)
  } catch (failure) {
    const { code } = failure as NodeJS.ErrnoException
    if (code === 'ENOENT') return { path, isUnreadable: false }
    debug('[SecureStorage] Cannot read the credential file:', failure)
    // Wrong rights stay, as after a start with "sudo". On Windows a virus scanner causes the same error for a moment.
    if (code === 'EACCES' && process.platform !== 'win32') return { path, isUnreadable: true }
    return { path, isUnreadable: false, failure }
  }
  try {
    return { path, ...openCredentialFile(data), isUnreadable: false }
  } catch (error) {
    debug('[SecureStorage] Cannot open the credential file:', error)
    return { path, isUnreadable: true }
  }
}
