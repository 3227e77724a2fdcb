/*
 * Scores how well one catalog app fits a user's prompt and guesses run parameters for it. A caller
 * reads the prompt once with readPrompt, then passes that result with each entry to evaluateEntry.
 * There the hits add points and leave named signals, phrases that speak against the app take
 * points off, and a total that is too low gives nothing. Only an app that passes has its
 * parameters inferred, from the prompt's addresses and from the words that remain once names and
 * fillers are removed.
 */
import { includesLoose, normalizeText, splitIntoWords } from '../../apps/bridge/app-search'
import { type AppCatalogEntry, inputsOf } from './catalog-entry'
import { createPatternMatcher } from './url-patterns'
import { findUrls, isOnDomain, reduceToHost, SPEAKS_OF_URLS } from './urls-in-text'

const HARD_MATCH_SCORE = 80
export const HIGH_MATCH_SCORE = 70
const MEDIUM_MATCH_SCORE = 40
const MOST_SIGNALS = 12

/** They never identify an app on their own. */
const GENERIC_TERMS = new Set([
  ...['抓取', '采集', '收集', '爬取', '爬虫', '提取', '获取', '整理', '导出', '详情', '链接', '网址', '搜索', '查询'],
  ...['分析', '热点', '信息', '相关', '内容', 'url', 'link', 'links', 'search', 'collect', 'collection', 'scrape'],
  ...['scraping', 'crawl', 'crawler', 'extract', 'fetch', 'export', 'details', 'automation', 'workflow'],
])

/** Filler words, which are no part of a keyword. */
const PLATFORM_STOPWORDS = [
  ...['帮我', '请', '我想', '我想要', '我要', '需要', '给我', '查一下', '查下', '看看', '了解', '相关', '信息'],
  ...['热点', '内容', '搜索', '查询', '分析', '的', '一下', '最近', 'please', 'help', 'search', 'find', 'about'],
]

const APP_ACTION =
  /搜索|查询|查一下|查下|看看|了解|分析|热点|详情|抓取|采集|收集|提取|导出|search|find|analy[sz]e|hot|trend|detail|collect|scrape|extract|export/i
/**
 * Tested against lower-cased input names, so it needs no i flag.
 */
const NAMES_A_KEYWORD = /keyword|search|关键词|关键字|q/

export interface AppRouteCandidate {
  appName: string
  score: number
  mode: 'hard' | 'soft'
  confidence: 'high' | 'medium'
  matchedSignals: string[]
  negativeSignals: string[]
  /** Run parameters as guessed from the prompt. */
  extractedParams: Record<string, unknown>
}

/** A prompt, read once for all apps. */
export function readPrompt(prompt: string) {
  // Words are looked for in the normalized text, but the action test and the pattern matcher get
  // the prompt as it was written.
  const urls = findUrls(prompt)
  return {
    text: normalizeText(prompt),
    urls,
    hosts: urls.map(reduceToHost),
    showsAction: APP_ACTION.test(prompt),
    matchesPattern: createPatternMatcher(prompt),
  }
}

type Prompt = ReturnType<typeof readPrompt>

const isGeneric = (token: string): boolean => GENERIC_TERMS.has(normalizeText(token))

/** Nothing for an app that has too little to do with the prompt. */
export function evaluateEntry(entry: AppCatalogEntry, prompt: Prompt): AppRouteCandidate | undefined {
  const holds = (token: string) => includesLoose(prompt.text, normalizeText(token))
  // A term counts only from two characters up and when it isn't generic, so "search" in a prompt
  // can't point to an app by itself.
  const names = (token: string) => token.trim().length >= 2 && !isGeneric(token) && holds(token)
  const signals: string[] = []
  let score = 2 * entry.level
  const add = (points: number, signal: string) => {
    score += points
    signals.push(signal)
  }

  // A wildcard entry such as "*.shop.example" becomes "shop.example", which isOnDomain matches for
  // that host and its subdomains alike.
  const domains = entry.triggerDomains.map(domain => reduceToHost(domain).replace(/^\*\.(www\.)?/, ''))
  for (const domain of domains) if (isOnDomain(prompt.hosts, domain)) add(90, `domain:${domain}`)
  for (const pattern of entry.triggerUrlPatterns) if (prompt.matchesPattern(pattern)) add(100, 'url_pattern')
  if (names(entry.appName)) add(80, `app_name:${entry.appName}`)
  if (names(entry.appCode)) add(60, 'app_code')
  // Must be taken before the aliases add their signals: an alias identifies an app but can't make
  // the match hard.
  const hasHardSignal = signals.length > 0
  for (const alias of entry.triggerAliases) if (names(alias)) add(45, `alias:${alias}`)
  // Taken before the keywords, so that a keyword can't identify the app and thereby unlock the
  // points for generic keywords or for an action. At level 1, an alias plus an action word gives 2
  // + 45 + 20 = 67: kept, but soft and medium.
  const isIdentified = signals.length > 0
  for (const keyword of entry.triggerKeywords) {
    if (names(keyword)) add(30, `keyword:${keyword}`)
    else if (isIdentified && isGeneric(keyword) && holds(keyword)) add(15, `keyword:${keyword}`)
  }
  if (isIdentified && prompt.showsAction) add(20, 'identity_plus_action_intent')
  for (const intent of entry.intents) if (names(intent)) add(25, `intent:${intent}`)
  for (const text of entry.whenToUse) if (names(text)) add(20, 'when_to_use')
  for (const example of entry.triggerExamples) if (names(example)) add(18, 'example')
  for (const { name, description } of inputsOf(entry)) if (names(name) || names(description)) add(8, `input:${name}`)
  const negativeSignals = entry.whenNotToUse.filter(names).map(() => 'when_not_to_use')
  // One such phrase outweighs a hit on the app name: at level 1, 2 + 80 - 80 = 2, which is below
  // the minimum.
  score -= 80 * negativeSignals.length

  if (score < MEDIUM_MATCH_SCORE) return undefined
  // Repeated signals, such as several matching patterns, each add to the score but are listed
  // once.
  return {
    appName: entry.appName,
    score,
    mode: hasHardSignal && score >= HARD_MATCH_SCORE ? 'hard' : 'soft',
    confidence: score >= HIGH_MATCH_SCORE ? 'high' : 'medium',
    matchedSignals: [...new Set(signals)].slice(0, MOST_SIGNALS),
    negativeSignals,
    extractedParams: inferExtractedParams(entry, prompt),
  }
}

function inferExtractedParams(entry: AppCatalogEntry, prompt: Prompt): Record<string, unknown> {
  const inputNames = inputsOf(entry).map(({ name }) => name.toLowerCase())
  const inputFor = (words: RegExp, fallback: string) => inputNames.find(name => words.test(name)) ?? fallback
  const { urls } = prompt
  const keyword = inferKeyword(entry, prompt)
  // A single address is passed as plain text, several as an array. An empty keyword adds no
  // member.
  return {
    ...(urls.length > 0 && { [inputFor(SPEAKS_OF_URLS, 'url')]: urls.length > 1 ? urls : urls[0] }),
    ...(keyword && { [inputFor(NAMES_A_KEYWORD, 'keyword')]: keyword }),
  }
}

/** What is left of the prompt without addresses, the app's own names and filler words. */
function inferKeyword({ appName, appCode, triggerAliases, triggerKeywords }: AppCatalogEntry, prompt: Prompt): string {
  const tokens = [appName, appCode, ...triggerAliases, ...triggerKeywords.filter(isGeneric), ...PLATFORM_STOPWORDS]
  // Addresses go first, while they are still whole: removing "search" earlier would break up an
  // address that contains it. Empty tokens are skipped, since replacing an empty string would put
  // a space between all characters.
  const rest = [...prompt.urls, ...tokens]
    .map(normalizeText)
    .reduce((text, token) => (token ? text.replaceAll(token, ' ') : text), prompt.text)
  return [...new Set(splitIntoWords(rest))].filter(word => !isGeneric(word)).join(' ')
}
