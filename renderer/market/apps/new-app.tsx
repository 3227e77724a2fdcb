/*
 * Asks for the name and web address of a new app and then opens the flow editor. Nothing is
 * created in the cloud here: the two texts are left in the appManage store, and the route carries
 * only a fresh id.
 */
import { Plus } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { appManage } from '../../shell/stores/app-manage'
import { Button, Dialog, FormRow, Input } from '../../ui'

/** The way into the flow editor for an app that isn't there yet. */
export function NewApp() {
  // The dialog is mounted only while open, so each opening starts with empty fields and no errors.
  const [open, setOpen] = useState(false)
  return (
    <>
      <Button variant="primary" icon={<Plus />} onClick={() => setOpen(true)}>
        创建
      </Button>
      {open && <NewAppDialog onClose={() => setOpen(false)} />}
    </>
  )
}

function NewAppDialog({ onClose }: { onClose: () => void }) {
  const navigate = useNavigate()
  const [name, setName] = useState('')
  const [url, setUrl] = useState('')
  // Holds the errors back until the first attempt to submit; from then on they come and go as the
  // user types.
  const [wasSent, setWasSent] = useState(false)
  // Trimmed on each render, so the check, the errors and the stored values agree, and mere spaces
  // count as empty.
  const app = { name: name.trim(), url: url.trim() }
  const submit = () => {
    setWasSent(true)
    if (!app.name || !app.url) return
    // Must come before the navigation, since the address doesn't carry the name or the url.
    appManage.setAppInfo(app)
    // A random id gives every new app an address of its own, even when two are started one after
    // the other.
    void navigate(`/taskFlowChart?newApp=${crypto.randomUUID()}`)
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissible={false}
      title="新建应用"
      description="填写应用名称和网页地址后进入流程编辑器。"
      onSubmit={submit}
      bodyClassName="flex flex-col gap-4"
      footer={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button type="submit" variant="primary">
            确定
          </Button>
        </>
      }
    >
      <FormRow label="应用名称" required error={wasSent && !app.name && '请输入应用名称'}>
        <Input placeholder="请输入应用名称" value={name} onChange={({ target }) => setName(target.value)} />
      </FormRow>
      <FormRow label="网页地址" required error={wasSent && !app.url && '请输入网页地址'}>
        <Input placeholder="网页地址" spellCheck={false} value={url} onChange={({ target }) => setUrl(target.value)} />
      </FormRow>
    </Dialog>
  )
}
