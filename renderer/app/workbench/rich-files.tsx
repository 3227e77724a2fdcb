/*
 * Three workbench groups draw Markdown documents inside the same frame. What differs is the
 * document and the set of platform actions around it: `Tables` and `FilePreviews` share
 * `sampleFiles`, so the paths they can read are the ones listed there, while `HostileBlocks` gets
 * its own set. The provider has to enclose `Markdown`, and each group's `id` has to equal its
 * entry in `GROUPS` of workbench.tsx, whose navigation scrolls to it.
 */
import { Markdown } from '../../rich-content/markdown/markdown'
import { PlatformProvider } from '../../rich-content/platform'
import hostileBlocks from '../../rich-content/testing/hostile-blocks.md'
import { hostileFiles } from '../../rich-content/testing/hostile-files'
import files from './answers/files.md'
import tables from './answers/tables.md'
import { sampleFiles } from './sample-files'
import { Group, Line } from './specimen'

export const Tables = () => (
  <Group id="tables" title="表格">
    <Line title="Tables">
      <section aria-label="表格块" className="w-full max-w-190">
        <PlatformProvider actions={sampleFiles}>
          <Markdown>{tables}</Markdown>
        </PlatformProvider>
      </section>
    </Line>
  </Group>
)

export const FilePreviews = () => (
  <Group id="file-previews" title="文件预览">
    <Line title="File previews">
      <section aria-label="文件块" className="w-full max-w-190">
        <PlatformProvider actions={sampleFiles}>
          <Markdown>{files}</Markdown>
        </PlatformProvider>
      </section>
    </Line>
  </Group>
)

export const HostileBlocks = () => (
  <Group id="hostile-blocks" title="外来的富内容">
    <Line title="Hostile blocks">
      <section aria-label="外来的块" className="w-full max-w-190">
        <PlatformProvider actions={hostileFiles}>
          <Markdown>{hostileBlocks}</Markdown>
        </PlatformProvider>
      </section>
    </Line>
  </Group>
)
