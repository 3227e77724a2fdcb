/*
 * Works on the roles of partners through the API in the program's page. `hire` leads from the
 * cloud's store over a downloaded template to the partner that gets it, and the two `open` methods
 * bring the page to a known place.
 */
import type { Page } from 'playwright-core'
import type { TemplateDownload } from '../common/cloud/role-templates'
import type { digitalHumanTemplate } from '../common/ipc/channels/digital-human'
import type { Args, Reply } from '../common/ipc/contract'
import { AppDesk } from './app-desk'
import { button, composer } from './chat'
import type { Machine } from './program'

type Channels = typeof digitalHumanTemplate

/** Hires partners and changes their roles, by the API that the pages use. */
export class RoleDesk {
  readonly apps: AppDesk

  constructor(
    readonly page: Page,
    machine: Machine,
  ) {
    this.apps = new AppDesk(page, machine.cloud.url, machine.userData)
  }

  /**
   * The call is sent as source text, for example `inspectLocal(...["/a"])`. The input therefore
   * passes through JSON, where an `undefined` argument becomes `null`.
   */
  ask<Name extends keyof Channels>(name: Name, ...input: Args<Channels[Name]>): Promise<Reply<Channels[Name]>> {
    return this.page.evaluate(`digitalHumanTemplateApi.${name}(...${JSON.stringify(input)})`)
  }

  async hire(wkpCode: string, id: string, store = this.apps) {
    const { downloadUrl, apps } = await store.askCloud<TemplateDownload>(`/dh/store/download?id=${id}`)
    const { templatePath, tempDir } = await this.ask('downloadStore', { id, downloadUrl })
    try {
      await this.ask('inspectLocal', templatePath)
      const requiredAppCodes = apps.map(({ appCode }) => appCode)
      return await this.ask('instantiateLocal', { wkpCode, templatePath, templateSource: 'store', requiredAppCodes })
    } finally {
      // The downloaded files go away also when the inspection or the hiring fails.
      await this.ask('cleanupTemp', { tempDir })
    }
  }

  /** A page that is loaded anew begins there. */
  async openList(): Promise<void> {
    await this.page.reload()
    await button(this.page, '开始任务').first().waitFor()
  }

  async openChat(wkpCode: string): Promise<void> {
    await this.openList()
    // The chat's path is appended to the address of the list, so the page must be there first.
    await this.page.goto(`${this.page.url()}/${wkpCode}/chat`)
    await composer(this.page).waitFor()
  }
}
