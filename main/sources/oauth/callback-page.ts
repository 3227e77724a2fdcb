/**
 * Builds the self-contained HTML page that a browser shows at the end of an OAuth sign-in. Title,
 * status and link address pass through `escapeHtml`, since they may carry text from outside, while
 * style, logo and hint are constants. On success a script follows the deeplink, if there is one,
 * and then tries to close the window; on failure the page stays, so that the error can be read.
 */
const DRELLIS_LOGO = `
███  ███  ████ █    █    █ ████
█  █ █  █ █    █    █    █ █
█  █ ███  ███  █    █    █ ████
█  █ █ █  █    █    █    █    █
███  █  █ ████ ████ ████ █ ████`.slice(1)

/**
 * Colours are variables, so the dark scheme only swaps their values.
 */
const STYLE = `
:root { color-scheme: light dark; --back: #f4f4f6; --accent: #7c3aed; --muted: #71717a;
  --good: #15803d; --good-back: #dcfce7; --bad: #b91c1c; --bad-back: #fee2e2 }
@media (prefers-color-scheme: dark) { :root { --back: #101012; --accent: #a78bfa; --muted: #a1a1aa;
  --good: #4ade80; --good-back: #14321f; --bad: #f87171; --bad-back: #3b1616 } }
body { margin: 0; min-height: 100vh; display: flex; flex-direction: column; align-items: center;
  justify-content: center; gap: 24px; background: var(--back); font-family: system-ui, sans-serif }
pre { margin: 0; color: var(--accent); font: 12px/1.1 ui-monospace, monospace }
.card { max-width: 80vw; padding: 16px 24px; border-radius: 12px; overflow-wrap: anywhere }
.good { color: var(--good); background: var(--good-back) }
.bad { color: var(--bad); background: var(--bad-back) }
.hint { margin: 0; color: var(--muted) }
a { padding: 8px 16px; border-radius: 8px; color: var(--back); background: var(--accent); text-decoration: none }`

/** What the browser shows when it comes back from an authorization page. */
export function generateCallbackPage(
  title: string,
  isSuccess: boolean,
  errorDetail?: string,
  deeplinkUrl?: string,
): string {
  const failure = errorDetail ? `Authorization failed: ${errorDetail}` : 'Authorization failed'
  const status = isSuccess ? 'Authorization successful' : failure
  const hint = isSuccess ? 'You can now return to the application.' : 'Please close this window and try again.'
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Drellis - ${escapeHtml(title)}</title>
<style>${STYLE}</style>
</head>
<body>
<pre>${DRELLIS_LOGO}</pre>
<div class="card ${isSuccess ? 'good' : 'bad'}">${escapeHtml(status)}</div>
<p class="hint">${hint}</p>
${deeplinkUrl ? `<a href="${escapeHtml(deeplinkUrl)}">Drellis Agents</a>` : ''}
${isSuccess ? closingScript(deeplinkUrl) : ''}
</body>
</html>`
}

/**
 * The address stands inside a script, where HTML entities aren't decoded, so it is written as a
 * JSON string instead of going through `escapeHtml`.
 */
function closingScript(deeplinkUrl?: string): string {
  // "<" is written as an escape, so that no text can end the script.
  const goBack = deeplinkUrl ? `location.href = ${JSON.stringify(deeplinkUrl).replaceAll('<', '\\u003c')};` : ''
  // Browsers may refuse to close a window that no script opened; the hint on the page then still
  // tells the user what to do.
  return `<script>setTimeout(() => { ${goBack} window.close() }, 1500)</script>`
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

/**
 * One pass over the text, so the ampersand of an inserted entity isn't escaped again. Quotes are
 * covered because the link address stands in a quoted attribute.
 */
const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, character => ENTITIES[character] ?? character)
