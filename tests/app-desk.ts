/*
 * Lets a test publish, bind and run apps from a signed-in page. Most calls go through the page's
 * own bridge, while `askCloud` speaks to the cloud over HTTP with the token of that page's login.
 * `publish` gives the app code that `bind` and `start` take, and `start` gives the task id that
 * `result` and `ended` take. The waiting loops have no limit of their own, so the timeout of the
 * test is what fails a wait that never ends.
 */
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { AppRunResult } from '../common/apps/app-runs'
import type { RunQueueItem, RunQueueRequest } from '../common/apps/run-queue'
import type { BusinessWorkspace } from '../common/apps/workspace-apps'
import type { AppInfo } from '../common/cloud/apps'
import { type FlowStep, layOut, outputsOf } from '../platform/cloud/seeds/apps/flow'

/** Gives partners apps and runs them, by the channels that the pages use. */
export class AppDesk {
  constructor(
    private readonly page: Page,
    private readonly cloudUrl: string,
    private readonly userData: string,
  ) {}

  // biome-ignore lint/suspicious/noExplicitAny: a channel reached by its name alone has no types.
  invoke(channel: string, argument?: unknown): Promise<any> {
    // The call is evaluated as source text, so the argument must survive JSON. A missing one
    // becomes the word `undefined` in that text.
    return this.page.evaluate(`genericChannelBridge.invoke('${channel}', ${JSON.stringify(argument)})`)
  }

  async askCloud<T>(path: string, request?: object): Promise<T> {
    const headers = { Authorization: (await this.invoke('auth:get-profile')).token }
    // Without a request the spread adds nothing and this is a GET. With one it is a POST with a
    // JSON body.
    const reply = await fetch(this.cloudUrl + path, {
      headers,
      ...(request && { method: 'POST', body: JSON.stringify(request) }),
    })
    const { code, msg, result } = (await reply.json()) as { code: string; msg: string; result: T }
    // Failure is told by the code in the body, not by the HTTP status.
    if (code !== 'success') throw new Error(msg)
    return result
  }

  async partners(atLeast = 1): Promise<BusinessWorkspace[]> {
    for (;;) {
      const { workspaces } = await this.invoke('workspace-bridge:list-workspaces')
      if (workspaces.length >= atLeast) return workspaces
      await pause(50)
    }
  }

  /** Saves a flow as the editor does, and gives the code of the new app. */
  async publish(name: string, steps: FlowStep[], changes: object = {}): Promise<string> {
    // The flow is uploaded first, because the release has to name the address where it is stored.
    const schemaPath = await this.upload(name, steps, changes)
    const blank = {
      appCode: '',
      icon: '',
      versionDesc: '',
      description: '',
      introduction: '',
      manifest: '',
      runParams: '',
    }
    const info: AppInfo = { ...blank, name, version: '1.0.0', schemaPath }
    return (await this.askCloud<{ code: string }>('/app/release', info)).code
  }

  /** An app that the cloud doesn't list, so that no page fetches its flow again. */
  async installUnlisted(appCode: string, steps: FlowStep[]): Promise<void> {
    const data = { appCode, version: '1.0.0', schemaUrl: await this.upload(appCode, steps) }
    await this.invoke('app-schema-operation', { type: 'download', data })
  }

  private async upload(name: string, steps: FlowStep[], changes: object = {}): Promise<string> {
    const graph = layOut(name, steps)
    // `changes` come last and replace what was laid out. A test can so publish a graph that
    // `layOut` wouldn't give, while the outputs still come from the original steps.
    const document = { name, graph, outputParameters: outputsOf(graph), saveThreshold: 1, ...changes }
    // This channel takes JSON as a string and answers with one, hence the extra encoding and
    // parsing around `invoke`.
    return JSON.parse(await this.invoke('save_app_schema', JSON.stringify(document))).downloadUrl
  }

  /** The pages fetch the flows themselves, once they have seen the new list. */
  async bind({ wkpCode }: BusinessWorkspace, appCodeList: string[]): Promise<void> {
    await this.askCloud('/wkp/batchAddAppToWkp', { wkpCode, appCodeList })
    // The reload comes after the cloud has the new apps, and each flow is then awaited, so that a
    // run started next finds its flow on this machine.
    await this.page.reload()
    for (const appCode of appCodeList) {
      while (!(await this.invoke('app-schema-operation', { type: 'get', data: { appCode } })).success) await pause(50)
    }
  }

  async start(
    { wkpCode, ownerDir }: BusinessWorkspace,
    appCode: string,
    more: Partial<RunQueueRequest> = {},
  ): Promise<string> {
    const userDir = join(this.userData, 'workspaces', ownerDir ?? '', 'chromeUserData')
    // `more` comes last, so a caller can replace the app name, which is otherwise the app code, or
    // add a trigger type.
    const run = { wkpCode, appCode, appName: appCode, userDir, ...more }
    const { item }: { item: RunQueueItem } = await this.invoke('run-queue:enqueue-first', run)
    return item.id
  }

  result(taskId: string): Promise<AppRunResult | null> {
    return this.page.evaluate(`aiApi.getAppRunResult('${taskId}')`)
  }

  async ended(taskId: string): Promise<AppRunResult | null> {
    for (;;) {
      const result = await this.result(taskId)
      // An unknown task ends the wait too: for null the status is undefined, which is neither of
      // the two, and null is returned.
      if (result?.status !== 'queued' && result?.status !== 'running') return result
      await pause(25)
    }
  }
}
