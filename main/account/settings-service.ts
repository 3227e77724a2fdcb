/*
 * Hands settings through to the repository, and turns an update without any value into a plain
 * read.
 */
import type { ApplicationSettings } from '../../common/apps/account'
import type { SettingsRepository } from './settings-repository'

export class SettingsService {
  constructor(private readonly repository: SettingsRepository) {}

  getSettings(): ApplicationSettings {
    return this.repository.getSetting()
  }

  updateSettings(settings: Partial<ApplicationSettings>): ApplicationSettings {
    // `false`, 0 and an empty string count as values; just null and undefined don't.
    const hasValue = Object.values(settings).some(value => value !== undefined && value !== null)
    return hasValue ? this.repository.setSetting(settings) : this.repository.getSetting()
  }
}
