import { lstat } from 'node:fs/promises'
import { dirname, isAbsolute, resolve } from 'node:path'
import { RunFailure } from './interruptions'

const REFUSED =
  '没有把文件交给网页：只能是您在运行表单或定时任务里用“文件选择器”选的文件，或者写在您自己制作的应用里的文件'

/** Why an address is not opened. */
export const LOCAL_ADDRESS = '本机地址只能写在自己制作的应用里，不能来自运行参数、网页或别人的应用'

/**
 * What a flow may open and upload of this computer. Web pages, agents, callers and other people's apps know paths too, so
 * who gave one decides.
 */
export class LocalFiles {
  hasUploaded = false

  constructor(
    /** Picked by the user for this run, or written into an app of his own. */
    private readonly ofUser: ReadonlySet<string>,
    private readonly isOwnApp: boolean,
  ) {}

  /**
   * Chrome shows any file, also those that are closed to agents. So a scheme such as "file:" has to be the user's own word,
   * in an app that he has made.
   */
  mayOpen(address: string, authorsTexts: Iterable<string | undefined>): boolean {
    if (address === 'about:blank' || /^(https?|data):/i.test(address)) return true
    const scheme = address.slice(0, address.indexOf(':') + 1)
    return this.isOwnApp && [...authorsTexts].some(text => text?.includes(scheme))
  }

  /** The files that a typed text names, one in each line. Without one, the run fails: its form must not go out so. */
  async toUpload(text: string): Promise<string[]> {
    const paths = text.split(/[\r\n]+/).filter(Boolean)
    if (paths.length === 0) throw new RunFailure('没有填写要上传的文件')
    for (const path of paths) {
      if (!isAbsolute(path) || !this.ofUser.has(path)) throw new RunFailure(REFUSED)
      await checkFile(path)
    }
    this.hasUploaded = true
    return paths.map(path => resolve(path))
  }
}

/** A command of an agent could have put a link to any other file in the place of what the user picked. */
async function checkFile(path: string): Promise<void> {
  const file = await lstat(path).catch(() => null)
  for (let at = resolve(path); at !== dirname(at); at = dirname(at)) {
    const info = await lstat(at).catch(() => null)
    if (info?.isSymbolicLink() && info.uid === (process.getuid?.() ?? 0))
      throw new RunFailure('要上传的文件要经过一个链接才能找到，请选择文件本来的位置')
  }
  if (!file?.isFile()) throw new RunFailure('要上传的文件不存在')
}
