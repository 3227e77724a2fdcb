/*
 * Fills an HTML template of a source with data and writes the result to a new file. The names are
 * checked, the template loaded and the text rendered before anything is created, so a call that
 * fails up to then leaves no folder or file behind. Required fields that are missing don't stop
 * it; they come back as warnings beside the output path.
 */
import { mkdir } from 'node:fs/promises'
import type { z } from 'zod'
import { writeNewFile } from '../new-file'
import type { SessionToolContext } from '../session-server/session-tool-context'
import type { RenderTemplateSchema } from '../session-server/session-tool-schemas'
import { getWorkspaceSourceFolderPath, workspaceSourceFolderExists } from '../source-folders'
import { errorResponse, failureReason, type SessionToolResult, successResponse } from '../tool-result'
import { getTemplatePath, loadTemplate, validateTemplateData } from './template-file'
import { renderMustache } from './template-language'

/** Fills one of a source's HTML templates and leaves the result in the run's data folder. */
export async function handleRenderTemplate(
  { workspacePath, workspaceDataPath }: SessionToolContext,
  { source, template: templateId, data }: z.output<typeof RenderTemplateSchema>,
): Promise<SessionToolResult> {
  const sourcePath = getWorkspaceSourceFolderPath(workspacePath, source)
  // The form of the name is tested first, so the folder lookup never gets a name with a separator
  // or dots that lead elsewhere.
  if (!isSingleSegment(source) || !workspaceSourceFolderExists(workspacePath, source)) {
    return errorResponse(`Source "${source}" not found at ${sourcePath}`)
  }
  // A name of the wrong form and a file that can't be read both end as null, and so in the same
  // message.
  const template = isSingleSegment(templateId) ? await loadTemplate(workspacePath, sourcePath, templateId) : null
  if (!template) {
    const expected = getTemplatePath(sourcePath, templateId)
    return errorResponse(`Template "${templateId}" not found for source "${source}".\n\nExpected file: ${expected}`)
  }

  let html: string
  try {
    // Throws when sections are nested more than 100 levels deep.
    html = renderMustache(template.content, data)
  } catch (error) {
    return errorResponse(`Error rendering template "${templateId}": ${failureReason(error)}`)
  }
  await mkdir(workspaceDataPath, { recursive: true })
  // The time doesn't make the name unique: two calls in one millisecond get the same name, and
  // writeNewFile has to keep their files apart.
  const name = `${source}-${templateId}-${Date.now()}`
  const path = await writeNewFile({ folder: workspaceDataPath, name, extension: '.html', data: html })

  const warnings = validateTemplateData(template.meta, data)
  return successResponse(
    [
      `Rendered template: ${template.meta.name}`,
      `Output: ${path}`,
      '',
      'Use this absolute path as the "src" value in your html-preview block.',
      ...(warnings.length > 0
        ? [
            '',
            'Warnings:',
            ...warnings.map(warning => `  - ${warning}`),
            'The template was rendered but may have blank sections. Consider re-rendering with the missing fields.',
          ]
        : []),
    ].join('\n'),
  )
}

/** Anything else could lead to other folders. */
const isSingleSegment = (name: string): boolean => name !== '' && !/^\.{1,2}$|[/\\]/.test(name)
