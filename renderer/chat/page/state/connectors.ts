import type { CliConnectorId, CliConnectorView } from '../../../../common/partners/cli-connector'
import type { CredentialAuthRequest } from '../../../../common/sessions/session-requests'
import type { LoadedSource } from '../../../../common/sources/source-types'
import { useAITaskStore } from '../../../conversation/store/task-store'
import { getAiApi, getWorkspaceSessionApi } from '../../../shell/bridge/bridge'
import { setConnectorEnabledForWorkspace } from '../../../shell/connectors'
import { failureText } from '../../../shell/feedback/error-text'
import { appToast } from '../../../shell/feedback/toast'
import { LiveStore } from '../../../shell/stores/live-store'
import { ShownStores } from './shown-stores'

/** A source that the user is connecting. */
export interface SourceAuthorization {
  source: LoadedSource
  /** A conversation waits for a credential, whatever the source has already. */
  requestId?: string
}

interface ConnectorsState {
  sources: LoadedSource[]
  cliConnectors: CliConnectorView[]
  /** Sources that the partner may use. */
  enabledSourceSlugs: string[]
  /** Command-line connectors with a request under way. */
  busyConnectorIds: Set<CliConnectorId>
  authorization: SourceAuthorization | null
  isCatalogOpen: boolean
}

const shown = new ShownStores<ConnectorsStore>()

/** The outside services that the partner can reach. */
export class ConnectorsStore extends LiveStore<ConnectorsState> {
  private requested: CredentialAuthRequest | undefined

  constructor(
    private readonly wkpCode: string,
    /** Connecting a service brings skills with it. */
    private readonly refreshSkills: () => Promise<void>,
  ) {
    super({
      sources: [],
      cliConnectors: [],
      enabledSourceSlugs: [],
      busyConnectorIds: new Set(),
      authorization: null,
      isCatalogOpen: false,
    })
  }

  protected begin(life: AbortSignal) {
    shown.add(this.wkpCode, this, life)
    void this.loadWorkspaceConnectors()
  }

  /** One list that can't be read leaves the others as they are found. */
  async loadWorkspaceConnectors(): Promise<void> {
    const { wkpCode } = this
    if (this.hasEnded) return shown.of(wkpCode)?.loadWorkspaceConnectors()
    const load = <Key extends 'sources' | 'enabledSourceSlugs' | 'cliConnectors'>(
      key: Key,
      answer: Promise<ConnectorsState[Key]>,
      empty: ConnectorsState[Key],
    ) => {
      const show = (found: ConnectorsState[Key]) => this.set(next => void Object.assign(next, { [key]: found }))
      return this.takeLatest(key, answer, show, error => {
        console.error('加载连接器失败:', error)
        show(empty)
      })
    }
    const policy = getWorkspaceSessionApi().getRuntimePolicy(wkpCode)
    await Promise.all([
      load('sources', getAiApi().getSources(wkpCode), []),
      load(
        'enabledSourceSlugs',
        policy.then(({ enabledSourceSlugs = [] }) => enabledSourceSlugs),
        [],
      ),
      load('cliConnectors', getAiApi().listConnectors(wkpCode), []),
    ])
  }

  setCatalogOpen(open: boolean) {
    this.set(next => {
      next.isCatalogOpen = open
    })
    // Each turn finds out anew which services can be reached.
    if (open) void this.loadWorkspaceConnectors()
  }

  /** Shows the change before it is stored. A refusal takes back this one alone: others may be on their way. */
  async setSourceConnectorEnabled({ config: { slug, name } }: LoadedSource, enabled: boolean) {
    const show = (isOn: boolean) =>
      this.set(next => {
        next.enabledSourceSlugs = [...next.enabledSourceSlugs.filter(other => other !== slug), ...(isOn ? [slug] : [])]
      })
    show(enabled)
    try {
      await setConnectorEnabledForWorkspace(this.wkpCode, slug, enabled)
      appToast.success(`${name}${enabled ? '已开启' : '已关闭'}`)
    } catch (error) {
      show(!enabled)
      appToast.error(failureText(error, '连接器状态更新失败'))
    }
  }

  openAuthorization(source: LoadedSource, requestId?: string) {
    this.set(next => {
      next.isCatalogOpen = false
      next.authorization = { source, requestId }
    })
  }

  /** Closes the dialog of this source, but not that of another one that has taken its place. */
  closeAuthorization(own = this.state.authorization) {
    if (own !== this.state.authorization) return
    this.set(next => {
      next.authorization = null
    })
  }

  /** Asks for the credential that the open conversation waits for. Nothing: it waits for none any more. */
  async showRequested(request: CredentialAuthRequest | undefined) {
    this.requested = request
    if (this.state.authorization?.requestId) this.closeAuthorization()
    if (!request) return
    const find = () => this.state.sources.find(({ config }) => config.slug === request.sourceSlug)
    // The agent may have made the source a moment ago.
    if (!find()) await this.loadWorkspaceConnectors()
    const source = find()
    if (source && this.requested === request) this.openAuthorization(source, request.requestId)
  }

  async authorizeCliConnector(id: CliConnectorId) {
    const known = this.state.cliConnectors.find(connector => connector.id === id)
    const notice = appToast.loading(describeWait(known))
    await this.whileBusy(id, '连接器授权失败', async () => {
      const { currentTask } = useAITaskStore.getState()
      const connector = await getAiApi().authorizeConnector(this.wkpCode, id, currentTask?.sessionId)
      this.replace(connector)
      await this.refreshSkills()
      if (connector.status !== 'connected') throw new Error(connector.error || `${connector.name}连接失败`)
      return `${connector.name}已连接`
    })
    appToast.dismiss(notice)
  }

  setCliConnectorEnabled(id: CliConnectorId, enabled: boolean) {
    return this.whileBusy(id, '连接器状态更新失败', async () => {
      const connector = await getAiApi().setConnectorEnabled(this.wkpCode, id, enabled)
      this.replace(connector)
      await this.refreshSkills()
      return `${connector.name}${enabled ? '已开启' : '已关闭'}`
    })
  }

  private async whileBusy(id: CliConnectorId, failure: string, work: () => Promise<string>) {
    this.set(next => void next.busyConnectorIds.add(id))
    try {
      appToast.success(await work())
    } catch (error) {
      appToast.error(failureText(error, failure))
    } finally {
      this.set(next => void next.busyConnectorIds.delete(id))
    }
  }

  private replace(connector: CliConnectorView) {
    const store = shown.of(this.wkpCode) ?? this
    store.set(next => {
      next.cliConnectors = next.cliConnectors.map(known => (known.id === connector.id ? connector : known))
    })
  }
}

function describeWait(connector: CliConnectorView | undefined): string {
  const name = connector?.name ?? '外部服务'
  if (connector?.authenticated) return `正在将${name}能力加入当前数字伙伴…`
  if (connector?.installed) return `正在等待${name}网页授权，请在系统浏览器中完成操作…`
  return `正在准备${name}连接，随后会自动打开网页授权…`
}
