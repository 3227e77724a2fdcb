import { useEffect, useEffectEvent, useState } from 'react'
import { authStore } from '../../shell/account/auth-store'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import { buildPublishDefaults, findOtherPublisher, type PublishedRole, toTemplateId } from './publish-defaults'

/** What the publishing dialog begins with. The form waits until its template ID is one that the store will take. */
export function usePublishForm(role: PublishedRole) {
  const { wkpCode, templateRef } = role
  const [form, setForm] = useState(() => {
    const partner = workSpaceStore.state.workspaceItems.find(item => item.wkpCode === wkpCode)
    return buildPublishDefaults(role, partner, authStore.state.currentUserInfo?.nickname)
  })
  // Only a package can have brought somebody else's ID.
  const [checkingId, setCheckingId] = useState(Boolean(templateRef?.bundlePath))
  const [idNote, setIdNote] = useState('')
  const checkId = useEffectEvent(async () => {
    const publisher = await findOtherPublisher(form)
    if (publisher) {
      setForm({ ...form, id: toTemplateId(`dh-${wkpCode}`, wkpCode) })
      setIdNote(`原模板 ID「${form.id}」属于发布者「${publisher}」，已换成新的 ID。`)
    }
    setCheckingId(false)
  })
  useEffect(() => {
    if (checkingId) void checkId()
  }, [checkingId])
  return { form, setForm, checkingId, idNote }
}
