import { readFileSync } from 'node:fs'
import { z } from 'zod'
import type { InstallationSettings } from '../../common/installation-settings'
import { cloudSettingsFile } from '../../platform/cloud/settings-file'
import { environmentWithSecrets } from '../../platform/own-secrets'
import { log } from '../logging/product-log'

// Every outside address of the program. Without settings they lead to the local cloud that `npm start` runs.

const setting = (name: string, fallback: string): string => process.env[name]?.trim() || fallback
const address = (name: string, fallback: string): string => setting(name, fallback).replace(/\/+$/, '')

/** KORVANE_CLOUD_URL: the base address of the cloud's API, for pages and main process alike. */
export const CLOUD_API_URL = address('KORVANE_CLOUD_URL', 'http://127.0.0.1:22100')

/** KORVANE_SOCKET_URL: the cloud's socket, which reports tasks. */
export const WS_URL = address('KORVANE_SOCKET_URL', `${CLOUD_API_URL.replace(/^http/i, 'ws')}/webSocket`)

/** KORVANE_UPDATE_FEED: tells of new releases. The local cloud's answers that there is none. */
export const UPDATE_FEED_URL = setting('KORVANE_UPDATE_FEED', `${CLOUD_API_URL}/update-feed`)

/** KORVANE_TOKEN_URL: exchanges the login for a token of the data service. */
export const TOKEN_URL = address('KORVANE_TOKEN_URL', `${CLOUD_API_URL}/oauth2/token`)

/** KORVANE_DATA_SERVICE_URL: the maker's data service, an MCP server. */
export const DATA_SERVICE_URL = address('KORVANE_DATA_SERVICE_URL', `${CLOUD_API_URL}/mcp`)

/** KORVANE_DATA_SERVICE_ICON_URL: the picture of the connector that leads there. */
export const DATA_SERVICE_ICON_URL = address(
  'KORVANE_DATA_SERVICE_ICON_URL',
  `${CLOUD_API_URL}/icon/workspace/workspace_gradient.svg`,
)

// The services that REST sources sign in at. A setting holds the base address; the paths belong to the providers.

const GOOGLE_ACCOUNTS = address('KORVANE_GOOGLE_ACCOUNTS_URL', 'https://accounts.google.com')
const GOOGLE_OAUTH = address('KORVANE_GOOGLE_OAUTH_URL', 'https://oauth2.googleapis.com')
const GOOGLE_API = address('KORVANE_GOOGLE_API_URL', 'https://www.googleapis.com')
const GOOGLE_CONSOLE = address('KORVANE_GOOGLE_CONSOLE_URL', 'https://console.cloud.google.com')
const SLACK = address('KORVANE_SLACK_URL', 'https://slack.com')
const MICROSOFT_LOGIN = address('KORVANE_MICROSOFT_LOGIN_URL', 'https://login.microsoftonline.com')
const MICROSOFT_GRAPH = address('KORVANE_MICROSOFT_GRAPH_URL', 'https://graph.microsoft.com')
/** KORVANE_OAUTH_RELAY_URL: brings the browser on to this machine where a provider allows no loopback address. */
const OAUTH_RELAY = address('KORVANE_OAUTH_RELAY_URL', CLOUD_API_URL)

export const GOOGLE_ENDPOINTS = {
  authorization: `${GOOGLE_ACCOUNTS}/o/oauth2/v2/auth`,
  token: `${GOOGLE_OAUTH}/token`,
  userInfo: `${GOOGLE_API}/oauth2/v2/userinfo`,
  scopePrefix: `${GOOGLE_API}/auth/`,
  credentialsPage: `${GOOGLE_CONSOLE}/apis/credentials`,
}

export const SLACK_ENDPOINTS = {
  authorization: `${SLACK}/oauth/v2/authorize`,
  token: `${SLACK}/api/oauth.v2.access`,
  relayCallback: `${OAUTH_RELAY}/auth/slack/callback`,
}

export const MICROSOFT_ENDPOINTS = {
  authorization: `${MICROSOFT_LOGIN}/common/oauth2/v2.0/authorize`,
  token: `${MICROSOFT_LOGIN}/common/oauth2/v2.0/token`,
  profile: `${MICROSOFT_GRAPH}/v1.0/me`,
  scopePrefix: `${MICROSOFT_GRAPH}/`,
}

/** KORVANE_VIEWER_URL: the service that shows published transcripts. Empty: nothing can be shared. */
export const viewerUrl = (): string => address('KORVANE_VIEWER_URL', '')

/** KORVANE_PIP_INDEX_URL: where pip installs from. Empty: the index that pip itself is set up with. */
export const pipIndexUrl = (): string => address('KORVANE_PIP_INDEX_URL', '')

/** KORVANE_NPM_REGISTRY: where npm installs from. Empty: the registry that npm itself is set up with. */
export const npmRegistryUrl = (): string => address('KORVANE_NPM_REGISTRY', '')

/**
 * The document parsing service. Documents go to these hosts only, the access token only to the first:
 * KORVANE_MINERU_API_HOST (set empty, nothing is parsed), KORVANE_MINERU_PLATFORM_HOST and KORVANE_MINERU_STORAGE_HOST.
 */
export const mineruHosts = () => ({
  api: (process.env.KORVANE_MINERU_API_HOST ?? 'mineru.net').trim().toLowerCase(),
  platform: setting('KORVANE_MINERU_PLATFORM_HOST', '').toLowerCase(),
  storage: setting('KORVANE_MINERU_STORAGE_HOST', '').toLowerCase(),
})

/** KORVANE_DINGTALK_URL: DingTalk's API, where the partners' robots get their streams. */
export const dingTalkUrl = (): string => address('KORVANE_DINGTALK_URL', 'https://api.dingtalk.com')

/** The command-line programs of DingTalk and Feishu. A package is named as npm takes it. */
export const connectorSettings = () => ({
  // KORVANE_CONNECTOR_PREPARE=0: nothing is installed before the user asks for it.
  preparesAtStart: setting('KORVANE_CONNECTOR_PREPARE', '1') !== '0',
  dingtalk: {
    package: setting('KORVANE_DINGTALK_CLI_PACKAGE', 'dingtalk-workspace-cli'),
    isPackageChosen: setting('KORVANE_DINGTALK_CLI_PACKAGE', '') !== '',
    site: address('KORVANE_DINGTALK_SITE_URL', 'https://open.dingtalk.com'),
  },
  feishu: {
    package: setting('KORVANE_FEISHU_CLI_PACKAGE', '@larksuite/cli@1.0.78'),
    site: address('KORVANE_FEISHU_SITE_URL', 'https://open.feishu.cn'),
  },
  // KORVANE_CONNECTOR_DOMAINS: a page that a program prints is opened only when it lies on or below one of these.
  trustedDomains: setting('KORVANE_CONNECTOR_DOMAINS', 'dingtalk.com,feishu.cn,larksuite.com')
    .toLowerCase()
    .split(/[\s,]+/)
    .filter(Boolean),
})

const PARTNER_ICONS = ['finance', 'ecommerce', 'catering', 'service', 'education']
const APP_ICONS = ['blue', 'dark', 'gradient', 'productivity']

/** What a page must know before its first request; it cannot read the environment itself. */
export function pageSettings(): InstallationSettings {
  // KORVANE_ICONS_URL: the host of the preset icons.
  const icons = address('KORVANE_ICONS_URL', `${CLOUD_API_URL}/icon`)
  return {
    cloudApiUrl: CLOUD_API_URL,
    ...accountCipher(),
    partnerIconUrls: PARTNER_ICONS.map(name => `${icons}/partner/partner_${name}.svg`),
    appIconUrls: APP_ICONS.map(name => `${icons}/workspace/workspace_${name}.svg`),
    chromeDownloadUrl: address('KORVANE_CHROME_DOWNLOAD_URL', 'https://www.google.com/chrome'),
    // KORVANE_STORE_SIGN: a text that the app store expects with each download.
    storeDownloadSign: setting('KORVANE_STORE_SIGN', 'korvane'),
    // KORVANE_FRAMELESS=1: the page draws the window's buttons. Chromium's app windows bring their own.
    framelessWindow: process.env.KORVANE_FRAMELESS === '1',
  }
}

const accountCipherSchema = z.object({ accountKey: z.string().length(32), accountIv: z.string().length(16) })

/**
 * KORVANE_ACCOUNT_KEY and KORVANE_ACCOUNT_IV, else the pair that the local cloud made for itself. Without either
 * the program works on, only signing in by password is refused.
 */
function accountCipher(): Pick<InstallationSettings, 'accountKey' | 'accountIv'> {
  const { KORVANE_ACCOUNT_KEY: accountKey, KORVANE_ACCOUNT_IV: accountIv } = environmentWithSecrets()
  if (accountKey && accountIv) return { accountKey, accountIv }
  try {
    return accountCipherSchema.parse(JSON.parse(readFileSync(cloudSettingsFile(), 'utf8')))
  } catch (error) {
    // Only the kind of error: the text of a parse error quotes the file.
    log.warn('The account key could not be read from the local cloud.', error instanceof Error ? error.name : '')
    return { accountKey: '', accountIv: '' }
  }
}
