/*
 * Checks which addresses skip the proxy: this machine's own ones even without exceptions, others
 * only through a matching host, domain, port or star.
 */
import { expect, it } from 'vitest'
import { goesDirect } from './proxy-choice'

it.each([
  ['http://127.0.0.2:80/', '', true],
  ['http://[::1]:8080/', '', true],
  ['http://korvane.localhost/', '', true],
  ['https://api.example.com/', '', false],
  ['https://api.example.com/', 'example.com', true],
  ['https://api.example.com/', '.example.com:443', true],
  ['https://api.example.com/', 'example.com:8443', false],
  ['https://badexample.com/', 'example.com', false],
  ['https://api.example.com/', '*', true],
])('%s with the exceptions "%s" goes direct: %s', (url, exceptions, direct) => {
  // Splitting an empty text gives one empty entry, which the filter drops.
  expect(goesDirect(new URL(url), exceptions.split(',').filter(Boolean))).toBe(direct)
})
