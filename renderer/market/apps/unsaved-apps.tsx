/*
 * Lists the drafts of new apps, one row each, with a button to discard the draft and one to go on
 * editing it. The ids are read when the component mounts and again after a discard, so a draft
 * that other code adds meanwhile does not show by itself. Each row decrypts its own draft to find
 * the name.
 */
import { useEffect, useState } from 'react'
import { useNavigate } from 'react-router'
import { utility } from '../../../common/ipc/channels/system'
import { call } from '../../shell/bridge/call'
import { confirm } from '../../shell/feedback/confirm-requests'
import { draftKeyOf, listNewAppDrafts } from '../../shell/flow-drafts'
import { Button } from '../../ui'

/** New apps whose editor was closed, or whose program ended, before they were saved. They stand in no list yet. */
export function UnsavedApps() {
  const navigate = useNavigate()
  const [ids, setIds] = useState(listNewAppDrafts)
  const discard = async (id: string) => {
    const isSure = await confirm({
      title: '丢弃这个未保存的应用？',
      description: '它的流程将会丢失。',
      confirmLabel: '丢弃',
      intent: 'destructive',
    })
    if (!isSure) return
    // The removal must come before the list is read again, or the discarded row would stay.
    localStorage.removeItem(draftKeyOf({ newAppId: id }))
    setIds(listNewAppDrafts())
  }
  return ids.map(id => (
    <div key={id} className="flex items-center gap-2 rounded-lg bg-foreground-3 py-2 pr-2 pl-3 text-sm">
      <p className="min-w-0 flex-1 truncate">
        <DraftName id={id} />
        还没有保存。
      </p>
      <Button variant="ghost" size="sm" onClick={() => discard(id)}>
        丢弃
      </Button>
      <Button size="sm" onClick={() => navigate(`/taskFlowChart?newApp=${id}`)}>
        继续编辑
      </Button>
    </div>
  ))
}

function DraftName({ id }: { id: string }) {
  const [name, setName] = useState('')
  useEffect(() => {
    const sealed = localStorage.getItem(draftKeyOf({ newAppId: id })) ?? ''
    // Decryption is asynchronous, so the row first reads as a nameless new app. A failed
    // decryption is only logged: the row keeps that wording and both its buttons.
    call(utility.decrypt, sealed).then(
      text => setName(JSON.parse(text).name ?? ''),
      error => console.error('Read flow draft error:', error),
    )
  }, [id])
  return name ? `“${name}”` : '一个新应用'
}
