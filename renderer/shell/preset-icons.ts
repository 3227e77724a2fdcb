/*
 * Pairs the built-in icons of partners and apps with the picture addresses from the installation
 * settings, and translates between an icon's id and its address. The settings are read once, as
 * the module loads, so they must be there before the first import.
 */
import { installationSettings } from './bridge/bridge'

export interface PresetIcon {
  id: string
  name: string
  /** The address of its picture. */
  url: string
}

const { partnerIconUrls, appIconUrls } = installationSettings()

/**
 * Matched by position: the order here must be that of the settings' addresses. An icon without one
 * gets an empty address.
 */
const withAddresses = (
  icons: readonly (readonly [id: string, name: string])[],
  urls: readonly string[],
): PresetIcon[] => icons.map(([id, name], index) => ({ id, name, url: urls[index] ?? '' }))

/** What a user can choose for a partner; the first is the default. */
export const workspaceIcons = withAddresses(
  [
    ['finance', '金融领域'],
    ['ecommerce', '电商领域'],
    ['catering', '餐饮领域'],
    ['service', '服务领域'],
    ['education', '教育领域'],
  ],
  partnerIconUrls,
)

/** The same for an app. */
export const appIcons = withAddresses(
  [
    ['blue', '蓝色'],
    ['dark', '深色'],
    ['gradient', '渐变'],
    ['productivity', '效率'],
  ],
  appIconUrls,
)

/**
 * Must stay the id of the first entry in workspaceIcons, which gives the default address.
 */
export const DEFAULT_WORKSPACE_ICON_ID = 'finance'
export const DEFAULT_WORKSPACE_ICON_URL = workspaceIcons[0]?.url ?? ''
export const DEFAULT_APP_ICON_URL = appIcons[0]?.url ?? ''

export const findWorkspacePresetIcon = (url: string): PresetIcon | undefined =>
  workspaceIcons.find(icon => icon.url === url)

export const getWorkspaceIconUrl = (id: string): string =>
  workspaceIcons.find(icon => icon.id === id)?.url ?? DEFAULT_WORKSPACE_ICON_URL

export const resolveWorkspaceIconUrl = (url: string | null | undefined): string =>
  url?.trim() || DEFAULT_WORKSPACE_ICON_URL

/**
 * A picture of the user's own also yields the default id, so the id can't tell the two apart.
 */
export const getWorkspaceIconId = (url: string | null | undefined): string =>
  (url && findWorkspacePresetIcon(url)?.id) || DEFAULT_WORKSPACE_ICON_ID
