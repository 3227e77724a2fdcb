/*
 * Sends a PDF to a process of its own and anything else to a hidden page. Both run as
 * `RunningWork`, whose signal can stop them midway.
 */
import { desktopShell } from '../../../platform/desktop-shell/main'
import type { CandidateContent, ContentRenderer, RenderedScope } from '../ports'
import type { RunningWork } from '../running-work'
import { renderDocuments } from './document-pages'
import { VIEWPORT_HEIGHT, VIEWPORT_WIDTH } from './page-template'
import { renderPdfScopes } from './pdf-pages'

/** Turns a candidate into pictures of its regions. Calls share nothing. */
export class OffscreenWorkspaceContentRenderer implements ContentRenderer {
  /**
   * Names what the pictures depend on, so it has to change whenever the drawing does. It is built
   * once for each instance.
   */
  readonly fingerprint = [
    'workspace-content-renderer-v2',
    shellVersion(),
    process.platform,
    process.arch,
    `viewport-${VIEWPORT_WIDTH}x${VIEWPORT_HEIGHT}`,
    'script-policy-csp-none',
    'font-policy-embedded-v1',
  ].join(':')

  constructor(private readonly work: RunningWork) {}

  render(candidate: CandidateContent): Promise<RenderedScope[]> {
    const isPdf = candidate.mediaType === 'application/pdf'
    return this.work.run(signal =>
      isPdf ? renderPdfScopes(candidate.bytes, signal) : renderDocuments(candidate, signal),
    )
  }
}

function shellVersion(): string {
  // This runs while a field is initialised, so an error let through would prevent the renderer
  // from being constructed.
  try {
    return desktopShell().app.shellVersion
  } catch {
    return 'unknown'
  }
}
