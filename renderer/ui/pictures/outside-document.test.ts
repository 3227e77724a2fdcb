/*
 * Pins down the text edits made to foreign HTML: where the base target and the policy go, and
 * which tags are renamed.
 */
import { describe, expect, it } from 'vitest'
import { injectHtmlBaseTarget, refuseNetwork, withoutFrames } from './outside-document'

const BASE = '<base target="_top">'

describe('injectHtmlBaseTarget', () => {
  // A base goes right after an existing head tag, else a new head follows `<html>` or the doctype;
  // `<header>` is no head.
  it.each([
    ['<html><head lang="zh"><title>a</title></head>', `<html><head lang="zh">${BASE}<title>a</title></head>`],
    ['<HTML class="x"><body>a', `<HTML class="x"><head>${BASE}</head><body>a`],
    ['<header>a</header>', `<head>${BASE}</head><header>a</header>`],
    ['<!doctype html><p>a', `<!doctype html><head>${BASE}</head><p>a`],
    ['<head><BASE href="x">', '<head><BASE href="x">'],
  ])('%s', (html, expected) => expect(injectHtmlBaseTarget(html)).toBe(expected))
})

describe('refuseNetwork', () => {
  // The commented `<head>` is bait: a policy placed after it would be part of the comment and do
  // nothing.
  it('stands before anything that could hide it', () => {
    expect(refuseNetwork('<!DOCTYPE html>\n<!--<head>--><img src="http://x">')).toMatch(
      /^<!DOCTYPE html><meta http-equiv="Content-Security-Policy"[^>]*>\n<!--/,
    )
    expect(refuseNetwork('<img src="http://x">')).toMatch(/^<meta /)
  })
})

it('leaves no frame that would call its host', () => {
  expect(withoutFrames('<IFRAME src="//x"></iframe><embed src=//x><framed>')).toBe(
    '<no-IFRAME src="//x"></no-iframe><no-embed src=//x><framed>',
  )
})
