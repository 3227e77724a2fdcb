/*
 * Shows the artifact strip, its preview overlay and the PDF frame on sample data. A click in the
 * strip puts that artifact in state, the overlay reads it from there, and closing the overlay
 * clears it again. A typed path becomes one more artifact through localArtifact and joins the
 * strip's list. The list is component state, so a remount starts again from the samples.
 */
import { useState } from 'react'
import { SessionArtifactStrip } from '../../conversation/artifacts/artifact-strip'
import type { ArtifactView } from '../../conversation/artifacts/artifact-view'
import { PdfFrame } from '../../conversation/artifacts/pdf-frame'
import { SessionArtifactPreviewOverlay } from '../../conversation/artifacts/preview-overlay'
import { appToast } from '../../shell/feedback/toast'
import { Button, Input } from '../../ui'
import { localArtifact, SAMPLE_ARTIFACTS } from './artifact-samples'
import { Group, Line } from './specimen'

/**
 * Gives undefined if no sample is a PDF, which is why the frame below checks it before rendering.
 */
const pdf = SAMPLE_ARTIFACTS.find(({ kind }) => kind === 'pdf')

/** Delivered files, of which no conversation here has any. */
export function Artifacts() {
  // Files are added by building a new array, so the shared samples stay as they were.
  const [artifacts, setArtifacts] = useState(SAMPLE_ARTIFACTS)
  const [opened, setOpened] = useState<ArtifactView>()
  const [path, setPath] = useState('')
  // The frame is mounted only while this is true, and a second press unmounts it.
  const [showsPdf, setShowsPdf] = useState(false)
  return (
    <Group id="artifacts" title="交付文件">
      <Line title="SessionArtifactStrip">
        <div className="w-full max-w-190">
          <SessionArtifactStrip
            artifacts={artifacts}
            onArtifactClick={setOpened}
            onArtifactAddToDialog={({ title }) => appToast.info(`引用 ${title}`)}
            onArtifactAddToKnowledgeBase={() => Promise.reject(new Error('知识库已满'))}
          />
        </div>
        <SessionArtifactPreviewOverlay artifact={opened} onClose={() => setOpened(undefined)} />
      </Line>
      <Line title="本机文件">
        <Input
          aria-label="文件路径"
          placeholder="/home/…"
          value={path}
          onChange={event => setPath(event.target.value)}
          className="w-100"
        />
        <Button disabled={!path} onClick={() => setArtifacts([...artifacts, localArtifact(path)])}>
          加入文件
        </Button>
      </Line>
      <Line title="PdfFrame">
        {/* The browser's viewer takes a process of its own. */}
        <Button onClick={() => setShowsPdf(!showsPdf)}>显示 PDF</Button>
        {showsPdf && pdf && <PdfFrame artifact={pdf} className="h-90 max-w-190 border" />}
      </Line>
    </Group>
  )
}
