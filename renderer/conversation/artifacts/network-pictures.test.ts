/*
 * Checks that protocol-relative addresses in styles count too.
 */
import { expect, it } from 'vitest'
import { hasNetworkPictures } from './network-pictures'

// A link's `href` doesn't count: `a` isn't among the tags looked for.
it.each([
  ['<img alt="a" src="https://a.com/b.png">', true],
  ["<div style='background:url(//a.com/b.png)'>", true],
  ['<a href="https://a.com"><img src="data:image/png;base64,AA"></a>', false],
])('%s waits for a network: %s', (html, expected) => expect(hasNetworkPictures(html)).toBe(expected))
