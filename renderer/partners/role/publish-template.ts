/*
 * Turns a partner into a published template in three steps, each of which needs the result of the
 * one before: an export yields a file path, the upload of that file yields an address, and the
 * cloud record is sent with that address. A failure in any step rejects the call. The temporary
 * directory of the export is given back whether or not the later steps succeed.
 */
import { digitalHumanTemplate } from '../../../common/ipc/channels/digital-human'
import { pageGlobals } from '../../shell/bridge/bridge'
import { call } from '../../shell/bridge/call'
import { publishDigitalHumanTemplate } from '../../shell/cloud/role-templates'
import { sayIfCutOff } from '../../shell/feedback/cut-off-work'
import { buildDigitalHumanPublishPayload, splitPublishTags } from '../../shell/partner-creation/template-payloads'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import { type PublishedRole, type PublishForm, toTemplateId } from './publish-defaults'

/**
 * Splits at both kinds of separator, so `C:\tmp\a.zip` and `/tmp/a.zip` both give `a.zip`. A path
 * that ends in a separator gives an empty last part and so the default name.
 */
const getFileName = (path: string) => path.split(/[\\/]/).at(-1) || 'digital-human-template.zip'

/**
 * Export, upload, record; each try begins anew. A bundle without a record harms nobody, and the same id and version
 * replaces the earlier record.
 */
export const publishDigitalHumanTemplateFromWorkspace = (role: PublishedRole, form: PublishForm) =>
  sayIfCutOff(
    () => ({ text: `模板「${form.name.trim()}」上次没有发布完，请重新发布。` }),
    () => publish(role, form),
  )

async function publish({ wkpCode, roleProfile }: PublishedRole, form: PublishForm) {
  const { api } = pageGlobals()
  // Checked before the export, so that nothing has been written yet when uploading is impossible.
  if (!api) throw new Error('OSS 上传能力不可用')
  const { workspaceItems, appItems } = workSpaceStore.state
  const partner = workspaceItems.find(item => item.wkpCode === wkpCode)
  // Stands outside the `try`: when the export itself fails, there is no `tempDir` to hand to the
  // cleanup.
  const { tempDir, outputPath, manifest, exported } = await call(digitalHumanTemplate.exportTemp, {
    wkpCode,
    manifest: {
      id: toTemplateId(form.id, wkpCode),
      name: form.name.trim(),
      version: form.version.trim(),
      description: form.description.trim(),
      icon: partner?.avatar || partner?.wkpIcon || null,
      tags: splitPublishTags(form.tags),
      author: form.creatorName.trim(),
    },
  })
  try {
    const file = { name: getFileName(outputPath), path: outputPath, type: 'application/zip' }
    const bundleUrl = (await api.doOssUpload({ ...file, uploadType: 'dh_bundle' })).downloadUrl.trim()
    if (!bundleUrl) throw new Error('OSS 上传完成但未返回下载地址')
    const { code, msg } = await publishDigitalHumanTemplate(
      buildDigitalHumanPublishPayload({
        ...form,
        manifest,
        exported,
        bundleUrl,
        roleProfile,
        appNameByCode: new Map(appItems.map(app => [app.code, app.name])),
        appVersionByCode: new Map(appItems.map(app => [app.code, app.version])),
      }),
    )
    // A refusal arrives as an ordinary reply; throwing here sends it down the same path as a
    // failed request.
    if (code !== 'success') throw new Error(msg || '发布数字人模板失败')
    console.info('[digital-human:template] publish-complete', {
      wkpCode,
      templateId: manifest.id,
      templateVersion: manifest.version,
    })
  } finally {
    // Awaited, so the caller hears of the outcome only after the cleanup has ended.
    await call(digitalHumanTemplate.cleanupTemp, { tempDir }).catch(() => {
      // That must not hide how the publishing went.
    })
  }
}
