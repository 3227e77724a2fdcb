/*
 * Binds one set of ports to the functions that apply, inspect, approve and publish content, so
 * that a caller passes just a context and a command. The class keeps no state besides those ports,
 * and its methods hand their arguments on and return what the function returns.
 */
import { randomUUID } from 'node:crypto'
import { applyContent } from './apply/apply-content'
import { DEFAULT_LIMITS, type WorkspaceContentApplyCommand } from './commands/apply-command'
import type { ReviewCommand, WorkspaceContentPublishCommand } from './commands/publish-command'
import type { WorkspaceContentTrustedContext } from './commands/trusted-context'
import { inspectContent } from './inspection/inspect-content'
import type { WorkspaceContentInspectCommand } from './inspection/records'
import type { ContentPorts } from './ports'
import { grantReview } from './publication/grant-review'
import { publishContent } from './publication/publish-content'

const DEFAULTS = {
  now: () => new Date().toISOString(),
  // A UUID without its hyphens leaves 32 hex digits, so createId('apply') gives 'apply_' and those
  // digits.
  createId: (kind: string) => `${kind}_${randomUUID().replaceAll('-', '')}`,
  limits: DEFAULT_LIMITS,
}

/** The four commands by which content changes, is judged, approved and delivered. A refusal is a result. */
export class WorkspaceContentModule {
  private readonly ports: ContentPorts

  /**
   * Ports that have a default may be left out; the type demands the others.
   */
  constructor(ports: Omit<ContentPorts, keyof typeof DEFAULTS> & Partial<ContentPorts>) {
    // What the caller passes wins. A port given explicitly as undefined also replaces its default,
    // so leave the key out instead.
    this.ports = { ...DEFAULTS, ...ports }
  }

  apply(context: WorkspaceContentTrustedContext, command: WorkspaceContentApplyCommand) {
    return applyContent(this.ports, context, command)
  }

  inspect(context: WorkspaceContentTrustedContext, command: WorkspaceContentInspectCommand) {
    return inspectContent(this.ports, context, command)
  }

  grantReview(context: WorkspaceContentTrustedContext, command: ReviewCommand) {
    return grantReview(this.ports, context, command)
  }

  publish(context: WorkspaceContentTrustedContext, command: WorkspaceContentPublishCommand) {
    return publishContent(this.ports, context, command)
  }
}
