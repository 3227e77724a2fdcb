import { readShellSegments, segmentWords } from '../shell/segments'

/** Every word of a command and every target of its redirects, each once. */
export function getCommandWords(command: string): string[] {
  const segments = readShellSegments(command)
  const words = segments
    ? segments.flatMap(segment => [...segmentWords(segment), ...segment.redirects.map(({ target }) => target.text)])
    : (command.match(/'[^']+'|"[^"]+"|[^\s'";|&()<>]+/g) ?? []).map(word => word.replace(/^(['"])(.*)\1$/s, '$2'))
  return [...new Set(words.map(word => word.trim()).filter(word => word !== ''))]
}
