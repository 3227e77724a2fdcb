/*
 * Connects the page's browser channels to the Playwright service and to the executor of app runs.
 * Starting a browser, login or run, and closing the flowchart, answer with an outcome even on
 * failure, while the other calls pass their errors on.
 */
import { type BrowserOutcome, playwright } from '../../../common/ipc/channels/system'
import type { PlaywrightService } from '../../apps/browser/playwright-service'
import type { ActuatorServerAdapter } from '../../apps/executor/actuator-server-adapter'
import { handleFamily } from '../../desktop/handle-family'
import { logFailure } from '../outcome'

const { runBrowser, runAuth, runActuator, closeFlowchart } = playwright

/**
 * Turns a rejection into an outcome with status `error`, so the page reads the failure from the
 * result. The request is passed along so that the failure is logged for it.
 */
const answer = (request: { channel: string }, outcome: Promise<BrowserOutcome>): Promise<BrowserOutcome> =>
  outcome.catch(error => ({ status: 'error', message: logFailure(request, error, '执行失败') }))

export function registerBrowserIpc(service: PlaywrightService, executor: ActuatorServerAdapter): void {
  handleFamily(playwright, {
    // A page may send null for the browser, but the service expects a missing value as undefined.
    runBrowser: (_context, browser) => answer(runBrowser, service.runBrowser(browser ?? undefined)),
    runAuth: (_context, page) => answer(runAuth, service.runAuth(page)),
    runActuator: (_context, run) => answer(runActuator, service.runActuator(run)),
    stopActuator: (_context, partner) => executor.stopActuator(partner),
    getRunningInstances: () => executor.getRunningInstances(),
    closeFlowchart: () => answer(closeFlowchart, service.closeFlowchart()),
    getDesignerPort: () => service.getDesignerPort(),
    getDesignerSecret: () => service.getDesignerSecret(),
  })
}
