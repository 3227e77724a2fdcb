// A proxy, a firewall or a sign-in page answers with a page where the API would send JSON.

const PARTS = ['<html', '<!doctype html', '<head', '<body', '<title', '<h1']

export function isHtmlPage(text: string): boolean {
  const lowerCased = text.toLowerCase()
  return /<!doctype html|<html/.test(lowerCased) || PARTS.filter(part => lowerCased.includes(part)).length >= 3
}

/** What tells the user whose page it was. */
export function describePage(status: number, text: string): string {
  const title = /<title[^>]{0,100}>([^<]{1,100})/i.exec(text)?.[1]?.trim()
  const sender = text.toLowerCase().includes('cloudflare') && 'Cloudflare'
  return [`HTTP ${status}`, sender, title].filter(Boolean).join(', ')
}
