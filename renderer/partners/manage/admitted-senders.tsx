/*
 * Shows whom the robot answers and lets the user admit others by code or remove them. The list is
 * read from the channel's settings, and both changes go through the store, whose `busy` state
 * keeps a second one from starting meanwhile. The typed code and the reason for a refusal live
 * here in the form.
 */
import { Trash2, UserRound } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import { usePageState } from '../../shell/stores/page-store'
import { Button, EllipsisText, FormRow, IconButton, Input } from '../../ui'
import type { ImSettingsStore } from './im-settings-store'

/** The robot's door: it answers those whose code was entered here, and nobody else. */
export function AdmittedSenders({ store }: { store: ImSettingsStore }) {
  const { channel, busy } = usePageState(store)
  // Until the channel is there, the list counts as empty.
  const senders = channel?.config.allowedSenders ?? []
  const [code, setCode] = useState('')
  const [refusal, setRefusal] = useState('')

  const admit = async (event: FormEvent) => {
    // Keeps the browser from sending the form itself, which would load the page anew.
    event.preventDefault()
    // The button shows just the admitting as loading, so a submit during a removal still arrives
    // and ends here.
    if (busy) return
    // A code of mere spaces gets its reason at once, without asking the store. From the store an
    // empty text means admitted, any other text says why not.
    const reason = code.trim() ? await store.admitSender(code.trim()) : '请输入机器人回复的授权码'
    setRefusal(reason)
    // A refused code stays in the field so that it can be corrected.
    if (!reason) setCode('')
  }
  return (
    <section aria-label="允许的使用者" className="mt-5 flex flex-col gap-3 border-t pt-4">
      <h3 className="font-medium">允许的使用者</h3>
      {senders.length === 0 ? (
        <p className="text-muted-foreground">
          机器人目前不会回答任何人。请让对方在钉钉里给机器人发一条消息，再把机器人回复的授权码填在下面。
        </p>
      ) : (
        <ul>
          {senders.map(id => (
            <li key={id} className="flex h-8 items-center gap-2">
              <UserRound className="size-4 shrink-0 text-muted-foreground" />
              <EllipsisText className="min-w-0 flex-1">{id}</EllipsisText>
              <IconButton
                label={`移除使用者：${id}`}
                tooltip="移除"
                icon={<Trash2 />}
                disabled={busy !== undefined}
                onClick={() => store.removeSender(id)}
              />
            </li>
          ))}
        </ul>
      )}
      <form noValidate className="flex items-start gap-2" onSubmit={admit}>
        <FormRow label="授权码" hiddenLabel error={refusal} className="flex-1">
          <Input
            value={code}
            autoComplete="off"
            placeholder="机器人回复的授权码"
            onChange={event => {
              setCode(event.target.value)
              // The reason was about the former code and would be misleading beside a changed one.
              setRefusal('')
            }}
          />
        </FormRow>
        <Button type="submit" loading={busy === 'admitting'}>
          允许使用
        </Button>
      </form>
    </section>
  )
}
