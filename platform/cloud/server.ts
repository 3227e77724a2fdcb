/*
 * Runs a local HTTP and WebSocket server that stands in for the cloud. startCloud binds the port,
 * opens settings and store, builds the records and services on them, and only then attaches the
 * request handlers. A request passes the host and origin check, then any holds, and is answered by
 * a stored asset, by a service with its own reply form, or by an API route wrapped in the usual
 * code, msg and result. Errors from all three end in one place, which picks status and message.
 * Closing runs from the sockets through the server to the store.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { PAGE_ORIGIN } from '../../common/app-constants'
import { errorText, FULL_DISK } from '../../common/error-text'
import { prepareFetch } from '../agent-program/network'
import { GATEWAY_LIMITS } from '../patient-fetch'
import { DataService } from './data-service'
import { Files } from './files'
import { readJson, sendJson } from './http'
import { Inbox } from './inbox'
import { serveInbox } from './inbox-page'
import { ModelGateway } from './model-gateway'
import { PracticeModel } from './practice-model/practice-model'
import { Accounts } from './records/accounts'
import { Apps } from './records/apps'
import { Partners } from './records/partners'
import { RoleTemplates } from './records/role-templates'
import { Refusal } from './refusal'
import { findRoute, type Route } from './route'
import { accountRoutes } from './routes/account'
import { appRoutes } from './routes/apps'
import { fileRoutes } from './routes/files'
import { partnerRoutes } from './routes/partners'
import { roleTemplateRoutes } from './routes/role-templates'
import { skillRoutes } from './routes/skills'
import { createSeeds } from './seeds'
import { openSettings } from './settings'
import { cloudDataFolder, cloudSettingsFile } from './settings-file'
import { SignedKeys } from './signed-keys'
import { CloudSocket } from './socket'
import { Downloads, openStore } from './store'
import { Switches } from './switches'

export interface CloudOptions {
  /** 0 takes any free one. */
  port?: number
  /**
   * Holds the settings file as well as the store; cloudDataFolder() decides when it is absent.
   */
  dataFolder?: string
  /** Opens the address of `/control/<secret>`, through which tests flip the switches. */
  controlSecret?: string
  /** Shows the inbox to a user who waits for a code. */
  openPage?: (address: string) => void
  /** Milliseconds between two pieces of the practice model's answers. */
  modelPace?: number
}

export interface Cloud {
  /** Without a slash at its end. */
  readonly url: string
  /** The page with the verification codes. */
  readonly inboxUrl: string
  readonly inbox: Inbox
  readonly switches: Switches
  /** The variables of the program's proxy, which go before those of this process. */
  setProxy(variables: Readonly<Record<string, string>>): Promise<void>
  /**
   * Resolves once the server's connections have ended and the store is closed.
   */
  close(): Promise<void>
}

export const DEFAULT_PORT = 22100

/** What answers below a path of its own, outside the cloud's usual form of replies. */
type Service = (request: IncomingMessage, response: ServerResponse, url: URL) => void | Promise<void>

/** The maker's cloud on this machine, for this machine only. */
export async function startCloud(options: CloudOptions = {}): Promise<Cloud> {
  const { port = DEFAULT_PORT, dataFolder = cloudDataFolder(), openPage = () => {}, controlSecret } = options
  const server = createServer()
  // The port comes first: where another cloud runs already, its data stay alone.
  await new Promise<void>((resolve, reject) => {
    // A port in use arrives as an error event, not as an exception. Rejecting here ends the start
    // before any settings or data are opened.
    server.once('error', reject)
    server.listen(port, '127.0.0.1', resolve)
  })
  // With port 0 the system has chosen by now. The addresses built below contain this number, so
  // nothing that needs baseUrl can be made earlier.
  const { port: ownPort } = server.address() as AddressInfo
  const baseUrl = `http://127.0.0.1:${ownPort}`

  const settings = openSettings(dataFolder)
  const store = openStore(dataFolder)
  const seeds = createSeeds(baseUrl, settings)
  const downloads = new Downloads(store)
  const accounts = new Accounts(store)
  const keys = new SignedKeys(settings.signingKey, accounts)
  const partners = new Partners(store)
  const apps = new Apps(store, seeds.apps)
  const files = new Files(store, dataFolder, baseUrl)
  const model = new PracticeModel(cloudSettingsFile(dataFolder), options.modelPace)
  const setProxy: Cloud['setProxy'] = async variables => {
    // Only the provider lies outside of this machine.
    if (settings.provider) await prepareFetch({ ...process.env, ...variables }, GATEWAY_LIMITS)
  }
  // Prepares the network with this process's own variables before the gateway is made; a later
  // call lays the given ones over them.
  await setProxy({})
  const gateway = new ModelGateway(baseUrl, keys, model, settings.provider)
  const dataService = new DataService(accounts, keys)
  const socket = new CloudSocket(accounts)
  const switches = new Switches(accounts, partners, apps, socket, model, seeds)
  // The opened address carries a ticket, not the inbox's secret, which the browser learns from the
  // redirect.
  const inbox = new Inbox(ticket => openPage(`${baseUrl}/open-inbox/${ticket}`))
  const inboxUrl = `${baseUrl}/inbox/${inbox.secret}`

  const routes: Route[] = [
    ...accountRoutes(accounts, inbox, gateway, settings),
    ...partnerRoutes(partners, apps),
    ...appRoutes(apps, seeds.apps, downloads),
    ...roleTemplateRoutes(new RoleTemplates(store, seeds.templates, downloads), seeds.apps, files, downloads),
    ...skillRoutes(seeds.skills, downloads),
    ...fileRoutes(files),
  ]
  // A key ending in a slash matches as a prefix, any other only exactly: /files/a reaches the file
  // service, while /mcp/a matches none and goes on to the API routes.
  const services: Record<string, Service> = {
    '/files/': (request, response, url) => files.serve(request, response, url),
    '/model/': (request, response, url) => gateway.serve(request, response, url),
    '/oauth2/token': (request, response) => dataService.exchangeToken(request, response),
    '/mcp': (request, response) => dataService.serve(request, response),
    '/update-feed': (_, response) => void response.writeHead(204).end(),
    '/open-inbox/': (_, response, url) => {
      // An accepted ticket leads to the inbox by a 303; any other gets a 404 without a location.
      const isInvited = inbox.takeTicket(url.pathname.replace('/open-inbox/', ''))
      response.writeHead(isInvited ? 303 : 404, {
        'cache-control': 'no-store',
        ...(isInvited && { location: inboxUrl }),
      })
      response.end()
    },
    [`/inbox/${inbox.secret}`]: (request, response) => serveInbox(inbox, request, response),
    ...(controlSecret && {
      // Without a controlSecret this key doesn't exist, and such a path ends as an unknown API
      // address.
      [`/control/${controlSecret}`]: async (request: IncomingMessage, response: ServerResponse) => {
        switches.run(await readJson(request))
        sendJson(response, 200, { code: 'success', msg: '', result: null })
      },
    }),
  }

  async function callApi(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    // Looked up before the faults and the body, so an unknown path gets its 404 without either.
    const found = findRoute(routes, request.method ?? '', url.pathname)
    if (!found) return sendJson(response, 404, { code: 'not_found', msg: `云端没有这个接口：${url.pathname}` })
    const { breaksAfter } = await switches.meetFault(url.pathname)
    // Values from a query are strings, and the last of several equal names wins. Other methods
    // bring their fields as JSON.
    const given = found.route.method === 'get' ? Object.fromEntries(url.searchParams) : await readJson(request)
    const account = accounts.findByToken(request.headers.authorization ?? '')
    // Object() turns a null body into an empty object. The fields from the path come last, so a
    // body can't replace them. The account may be undefined, which the route has to deal with.
    const result = await found.route.answer({ ...Object(given), ...found.fields }, account)
    // The route has already done its work here; the caller sees only a broken connection, as when
    // a reply is lost on its way.
    if (breaksAfter) response.destroy()
    else sendJson(response, 200, { code: 'success', msg: '', result })
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!comesFromHere(request, ownPort)) return void response.writeHead(403).end()
    // Set before any reply below is written, so that errors carry these headers too and the page
    // can read them.
    if (request.headers.origin) allowOrigin(response, request.headers.origin)
    // A preflight is answered before the holds and never reaches a route.
    if (request.method === 'OPTIONS') return void response.writeHead(204).end()
    // Addresses like "//" are none.
    if (!URL.canParse(request.url ?? '', baseUrl)) return void response.writeHead(400).end()
    const url = new URL(request.url ?? '', baseUrl)
    await switches.passHolds(url.pathname)
    const asset = seeds.assets.get(url.pathname)
    // Without a match the empty array leaves service undefined, which also tells the error
    // handling below that API rules apply.
    const [, service] =
      Object.entries(services).find(([path]) =>
        path.endsWith('/') ? url.pathname.startsWith(path) : url.pathname === path,
      ) ?? []
    try {
      if (asset) response.writeHead(200, asset.headers).end(asset.body)
      else if (service) await service(request, response, url)
      else await callApi(request, response, url)
    } catch (error) {
      // The status is already out and can't change. Breaking the connection keeps a partial reply
      // from passing for a whole one.
      if (response.headersSent) return void response.destroy()
      // The API reports a refusal in the body's code with status 200; callers of a service get a
      // 400.
      if (error instanceof Refusal) {
        return sendJson(response, service ? 400 : 200, { code: error.code, msg: error.message, result: null })
      }
      // Without the address's query and the request's content, which may hold secrets.
      console.error(`[cloud] ${request.method} ${service ? 'service' : url.pathname} failed:`, error)
      // The local cloud's disk is the user's own, so this they can mend.
      const isFull = errorText(error) === FULL_DISK
      const msg = isFull ? FULL_DISK : '云端服务出错了，请稍后再试。'
      sendJson(response, isFull && !service ? 200 : 500, { code: 'server_error', msg, result: null })
    }
  }

  server.on('request', (request, response) => void serve(request, response))
  // WebSocket connections aren't held back by the browser's cross-origin rules, so the same check
  // is needed here. The address must match exactly, without even a query.
  server.on('upgrade', (request: IncomingMessage, connection: Socket, head: Buffer) => {
    if (!comesFromHere(request, ownPort) || request.url !== '/webSocket') return connection.destroy()
    socket.upgrade(request, connection, head)
  })

  return {
    url: baseUrl,
    inboxUrl,
    inbox,
    switches,
    setProxy,
    async close() {
      // Must come first: closeAllConnections leaves upgraded connections alone, and server.close
      // would wait for them.
      socket.close()
      await new Promise<void>(resolve => {
        server.close(() => resolve())
        // Ends idle keep-alive connections too, for which the callback above would otherwise wait.
        server.closeAllConnections()
      })
      store.close()
    },
  }
}

/** A web page in the user's browser reaches this port too, by a name of its own or from its own origin. */
function comesFromHere({ headers }: IncomingMessage, port: number): boolean {
  // The Host header must carry the port: with 22100, localhost:22100 passes and example.com:22100
  // doesn't, even if that name resolves to this machine.
  const ownNames = [`127.0.0.1:${port}`, `localhost:${port}`]
  if (!ownNames.includes(headers.host ?? '')) return false
  const { origin } = headers
  // Requests from outside a browser usually carry no origin, so a missing one passes.
  return origin === undefined || origin === PAGE_ORIGIN || ownNames.some(name => origin === `http://${name}`)
}

/**
 * Called only after comesFromHere has accepted the origin, which is why it can be echoed. The vary
 * header keeps a cache from giving one origin's reply to another.
 */
function allowOrigin(response: ServerResponse, origin: string): void {
  response.setHeader('access-control-allow-origin', origin)
  response.setHeader('vary', 'origin')
  response.setHeader('access-control-allow-methods', 'GET, POST, PUT')
  response.setHeader('access-control-allow-headers', 'authorization, content-type, accept')
  response.setHeader('access-control-max-age', '600')
}
