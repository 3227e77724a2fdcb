import { type AuthProfile, sanitizeAuthProfile } from '../../common/apps/account'
import { errorText } from '../../common/error-text'
import { isRecord } from '../../common/is-record'
import { isSealedText, openText, sealText } from '../config/credentials/sealed-text'
import type { DatabaseRuntime } from '../store/database-runtime'
import type { FileAssetService } from '../store/file-assets/file-asset-service'
import { parseJson } from '../store/stored-values'

const REFERENCE_KEY = 'auth_profile_ref'
const PROFILE_PLACE = { storageArea: 'security', relativePath: 'auth/profile.json' } as const

/** Members that earlier versions kept in the profile and that must not stay on disk. */
const LEGACY_MEMBERS = ['llmApiKey', 'models', 'llmModels', 'modelList', 'modelIds', 'llmModelIds']

/** Keeps the signed-in user's profile in a sealed file. A row names the file; without that row nobody is signed in. */
export class AuthRepository {
  constructor(
    private readonly database: DatabaseRuntime,
    private readonly fileAssets: FileAssetService,
  ) {}

  getUserProfile(): AuthProfile | null {
    const fileAssetId = this.readReference()
    if (!fileAssetId) return null
    try {
      const stored = Buffer.from(this.fileAssets.read(fileAssetId)).toString('utf8')
      const content = parseJson('The profile file', openText(stored))
      const profile = sanitizeAuthProfile(content)
      const hasLegacyMember = isRecord(content) && LEGACY_MEMBERS.some(member => member in content)
      if (hasLegacyMember || !isSealedText(stored)) this.writeProfile(profile, fileAssetId)
      return profile
    } catch (cause) {
      throw new Error(`Auth profile is unavailable: ${errorText(cause)}`, { cause })
    }
  }

  /** Lays the given members over the stored ones; a member given without a value is removed. */
  setUserProfile(profile: AuthProfile): void {
    const merged = sanitizeAuthProfile({ ...this.getUserProfile(), ...profile })
    const known = this.fileAssets.findByPath(PROFILE_PLACE.storageArea, PROFILE_PLACE.relativePath)
    const fileAssetId = this.writeProfile(merged, known?.id)
    this.database.transaction(connection =>
      connection
        .prepare(
          `INSERT INTO app_settings (key, value_json, updated_at) VALUES (?, ?, ?)
           ON CONFLICT (key) DO UPDATE SET value_json = excluded.value_json, updated_at = excluded.updated_at`,
        )
        .run(REFERENCE_KEY, JSON.stringify({ fileAssetId }), Date.now()),
    )
  }

  /** The row goes first, so that signing out also works with a damaged profile file. */
  clearUserProfile(): void {
    const fileAssetId = this.readReference()
    this.database.transaction(connection =>
      connection.prepare('DELETE FROM app_settings WHERE key = ?').run(REFERENCE_KEY),
    )
    if (fileAssetId) this.fileAssets.delete(fileAssetId)
  }

  private readReference(): string | undefined {
    const text = this.database.read(connection =>
      connection
        .prepare<[string], string>('SELECT value_json FROM app_settings WHERE key = ?')
        .pluck()
        .get(REFERENCE_KEY),
    )
    if (text === undefined) return undefined
    const reference = parseJson(`app_settings.${REFERENCE_KEY}`, text as string)
    return isRecord(reference) && typeof reference.fileAssetId === 'string' ? reference.fileAssetId : undefined
  }

  private writeProfile(profile: AuthProfile, fileAssetId: string | undefined): string {
    return this.fileAssets.write({
      ...PROFILE_PLACE,
      data: sealText(JSON.stringify(profile)),
      mimeType: 'application/json',
      ...(fileAssetId && { id: fileAssetId, replace: true }),
    }).id
  }
}
