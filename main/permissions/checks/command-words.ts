import { scanPlainWords } from '../../../platform/commands/shell/plain-words'
import { readShellSegments, segmentWords } from '../../../platform/commands/shell/segments'

/** Every word of a command and every target of its redirects, each once. */
export function getCommandWords(command: string): Set<string> {
  const segments = readShellSegments(command)
  if (segments) {
    return new Set(segments.flatMap(segment => [...segmentWords(segment), ...segment.redirects.map(getTargetText)]))
  }
  return new Set(scanPlainWords(command))
}

const getTargetText = ({ target }: { target: { text: string } }): string => target.text
