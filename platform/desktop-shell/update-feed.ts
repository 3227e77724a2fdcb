/*
 * Reads a signed release description from a feed and downloads an installer that it names. The
 * signature is checked over the release text before that text is parsed, so the size and hash
 * handed to fetchInstaller are the signed ones. The download is held to both while it streams to
 * disk, and its file is removed on failure. Network failures are reworded for the user, with the
 * original error kept as the cause.
 */
import { createHash, verify } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { rm } from 'node:fs/promises'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { z } from 'zod'
import { readBody } from '../read-body'
import type { UpdateProgress } from './types'

const Version = z.string().regex(/^\d+\.\d+\.\d+$/)

/** The feed's answer. The release is signed as text, so that version, address and hash all stand under the signature. */
const Feed = z.object({ release: z.string(), signature: z.base64() })

const Release = z.object({
  version: Version,
  releaseDate: z.string().optional(),
  releaseNotes: z.string().optional(),
  installers: z.record(
    z.string(),
    z.object({ url: z.url({ protocol: /^https?$/ }), size: z.int().positive(), sha512: z.hex().length(128) }),
  ),
})

type Release = z.infer<typeof Release>
export type Installer = Release['installers'][string]

const FEED_TIMEOUT_MS = 30_000
const MOST_FEED_BYTES = 1024 * 1024
const STALL_TIMEOUT_MS = 60_000
const PROGRESS_EVERY_MS = 250

/** The signed release; nothing when the feed has none (204). */
export async function readFeed(feed: string, publicKey: string | undefined): Promise<Release | undefined> {
  // The time limit covers reading the body too, as the signal stays tied to the response.
  const response = await fetch(feed, { signal: AbortSignal.timeout(FEED_TIMEOUT_MS) }).catch(failUnreachable)
  if (response.status === 204) return undefined
  if (!response.ok) throw new Error(`更新服务暂时不可用（${response.status}）。`)
  const answer = await readBody(response, MOST_FEED_BYTES).catch(failUnreachable)
  const { release, signature } = parseAnswer(Feed, answer?.toString())
  if (!publicKey) throw new Error('没有设置验证更新的密钥，无法确认新版本的来源。')
  // With null as the algorithm, the type of the key decides how the text is verified. The exact
  // string received is checked; parsing and writing it anew could change its bytes.
  if (!verify(null, Buffer.from(release), publicKey, Buffer.from(signature, 'base64'))) {
    throw new Error('更新信息的签名无效，已拒绝。')
  }
  return parseAnswer(Release, release)
}

/** The network's own words, such as "fetch failed", tell a user nothing. */
function failUnreachable(cause: unknown): never {
  throw new Error('无法连接更新服务，请检查网络后重试。', { cause })
}

/** A network that wants its own sign-in first answers with a page of its own. */
function parseAnswer<T>(schema: z.ZodType<T>, text = ''): T {
  try {
    return schema.parse(JSON.parse(text))
  } catch (cause) {
    throw new Error('更新服务的回复无法识别。', { cause })
  }
}

export async function fetchInstaller(
  { url, size, sha512 }: Installer,
  file: string,
  report: (progress: UpdateProgress) => void,
): Promise<void> {
  const stalled = new AbortController()
  // Limits silence, not the whole download: every chunk starts the 60 s again, so a slow transfer
  // may take as long as it needs.
  const watch = setTimeout(() => stalled.abort(interrupted()), STALL_TIMEOUT_MS)
  const hash = createHash('sha512')
  const begun = Date.now()
  let reported = begun
  let transferred = 0
  try {
    const response = await fetch(url, { signal: stalled.signal })
    if (!response.ok || !response.body) throw new Error(`更新下载失败（${response.status}）。`)
    const measured = async function* (chunks: AsyncIterable<Uint8Array>) {
      for await (const chunk of chunks) {
        watch.refresh()
        hash.update(chunk)
        transferred += chunk.length
        // Stops an oversized body early. With a size of 100 and two chunks of 60, the second is
        // never written, and the total of 120 fails the check after the pipeline.
        if (transferred > size) break
        const now = Date.now()
        // The last chunk is reported even within the 250 ms. That 100 percent comes before the
        // hash is compared, so only the settled promise tells of success.
        if (now - reported >= PROGRESS_EVERY_MS || transferred === size) {
          reported = now
          // At least 1 ms is assumed, or a first chunk in the same millisecond would divide by
          // zero. 500,000 bytes after 250 ms give 2,000,000 per second.
          const bytesPerSecond = Math.round((transferred * 1000) / Math.max(1, now - begun))
          report({ percent: (transferred * 100) / size, transferred, total: size, bytesPerSecond })
        }
        yield chunk
      }
    }
    await pipeline(Readable.fromWeb(response.body), measured, createWriteStream(file, { mode: 0o600 }))
    if (transferred !== size || hash.digest('hex') !== sha512) throw new Error('下载的安装程序与签名不符，已删除。')
  } catch (error) {
    // When the request fails there is no file yet; without force, that would replace the real
    // error.
    await rm(file, { force: true })
    // What the network itself reports is of this kind.
    throw error instanceof TypeError ? interrupted(error) : error
  } finally {
    clearTimeout(watch)
  }
}

const interrupted = (cause?: unknown) => new Error('更新下载中断，请检查网络。', { cause })

/**
 * A file that is missing or can't be read gives undefined, which equals no expected hash.
 */
export async function sha512Of(file: string): Promise<string | undefined> {
  const hash = createHash('sha512')
  try {
    await pipeline(createReadStream(file), hash)
    return hash.digest('hex')
  } catch {
    return undefined
  }
}
