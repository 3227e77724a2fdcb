import {
  getFiletypeFromFileName,
  parsePatchFiles,
  registerCustomTheme,
  resolveTheme,
  setLanguageOverride,
} from '@pierre/diffs'
import { FileDiff } from '@pierre/diffs/react'
import { type CSSProperties, useMemo } from 'react'
import { cn } from '../../ui'
import { isValidLanguage } from '../markdown/languages'
import type { RichBlockProps } from './rich-block'
import { ensureUnifiedDiffFormat } from './unified-diff'

const THEMES = { light: 'drellis-light', dark: 'drellis-dark' } as const

// The block brings its own ground.
for (const mode of ['light', 'dark'] as const)
  registerCustomTheme(THEMES[mode], async () => {
    const stock = await resolveTheme(`pierre-${mode}`, 'shiki-js')
    return {
      ...stock,
      name: THEMES[mode],
      bg: 'transparent',
      colors: { ...stock.colors, 'editor.background': 'transparent' },
    }
  })

const LOOK = {
  '--diffs-header-font-family': 'var(--font-sans)',
  '--diffs-font-family': 'var(--font-mono)',
  '--diffs-font-size': '13px',
  '--diffs-line-height': '1.6',
  // A short diff has no empty scroll bar.
  '--diffs-overflow-override': 'auto',
  '--diffs-scrollbar-gutter-override': '0px',
} as CSSProperties

/** The changes of a diff line by line, in one column. Fetched when the first diff shows. */
export default function DiffView({ code, className }: RichBlockProps) {
  const files = useMemo(() => read(code), [code])
  if (files.length === 0) throw new Error('No file in this diff')
  const isDark = document.documentElement.classList.contains('dark')
  const options = {
    theme: THEMES,
    themeType: isDark ? 'dark' : 'light',
    diffStyle: 'unified',
    diffIndicators: 'bars',
    lineDiffType: 'word',
    overflow: 'scroll',
    hunkSeparators: 'simple',
    // Several files need their names.
    disableFileHeader: files.length === 1,
    // Lines without a hunk come from nowhere in particular.
    disableLineNumbers: !/^@@ -\d/m.test(code),
  } as const
  return (
    <div
      className={cn(
        'overflow-hidden rounded-lg border bg-foreground-3 [font-variant-ligatures:none] [text-autospace:no-autospace]',
        className,
      )}
      style={LOOK}
    >
      {files.map((file, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: files of a diff only join at its end.
        <FileDiff key={index} fileDiff={file} options={options} disableWorkerPool />
      ))}
    </div>
  )
}

// The viewer would move lines beside others that look alike; a diff is read as it was written.
const read = (code: string) =>
  parsePatchFiles(ensureUnifiedDiffFormat(code), { disableLineMatching: true })
    .flatMap(({ files }) => files)
    .map(file => (isValidLanguage(getFiletypeFromFileName(file.name)) ? file : setLanguageOverride(file, 'text')))
