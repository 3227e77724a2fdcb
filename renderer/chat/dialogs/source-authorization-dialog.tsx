/*
 * Walks the user through connecting one source. getWay decides what is needed, and that choice
 * sets the texts, the fields and the button. On submit, `connect` obtains access through
 * `authorize`, enables the source for the workspace, waits for onConnected and then closes. A
 * counter of attempts ties each running connection to the dialog it was started from, so a late
 * end cannot disturb a newer one.
 */
import { Check, ExternalLink, KeyRound, type LucideIcon, Plug } from 'lucide-react'
import { useRef, useState } from 'react'
import type { LoadedSource } from '../../../common/sources/source-types'
import { getAiApi } from '../../shell/bridge/bridge'
import {
  type ConnectorAuthKind,
  enableConnectorForWorkspace,
  getConnectorAuthKind,
  isConnectorConnected,
  isTokenExchangeConnector,
} from '../../shell/connectors'
import { failureText } from '../../shell/feedback/error-text'
import { Button, Dialog, ErrorNote, Input } from '../../ui'
import { SourceAvatar } from '../capabilities/connector-pictures'
import {
  buildCredentialText,
  type CredentialValues,
  getCredentialFields,
  isCredentialComplete,
} from './credential-fields'

export interface SourceAuthorizationDialogProps {
  /** The partner's code. */
  workspaceId: string
  source: LoadedSource
  /** Somebody waits for a new credential, also when the source has one. */
  needsCredential?: boolean
  open: boolean
  onClose: () => void
  /** Called when the partner can use the source, and waited for. */
  onConnected?: (source: LoadedSource) => unknown
}

type Way = ConnectorAuthKind | 'account'

/**
 * The Record type demands an entry for each way, so a new kind of authorization does not compile
 * without its texts.
 */
const WAYS: Readonly<Record<Way, { icon: LucideIcon; title: string; text: string }>> = {
  account: {
    icon: Plug,
    title: '使用当前产品账号授权',
    text: '无需打开浏览器，确认后将使用当前登录的账号自动完成授权并启用连接器。',
  },
  oauth: {
    icon: ExternalLink,
    title: '前往服务方完成授权',
    text: '点击下方按钮后会打开浏览器。授权完成后会自动返回并启用连接器。',
  },
  credential: {
    icon: KeyRound,
    title: '填写访问凭据',
    text: '凭据只保存在本机的安全存储中，不会写入对话内容。',
  },
  none: {
    icon: Plug,
    title: '可以直接启用',
    text: '这个连接器不需要额外登录，确认后即可供数字伙伴使用。',
  },
}

function getWay(source: LoadedSource, needsCredential: boolean): Way {
  // The order matters. A requested credential wins even over a connected source, which would
  // otherwise be offered as ready to enable.
  if (needsCredential) return 'credential'
  if (isConnectorConnected(source)) return 'none'
  const kind = getConnectorAuthKind(source)
  // Only oauth is turned into the account way, and only for a token exchange source; the other
  // kinds pass unchanged.
  return kind === 'oauth' && isTokenExchangeConnector(source) ? 'account' : kind
}

/** Connects one source and lets the partner use it. Draw it with a key of its own for each source. */
export function SourceAuthorizationDialog(props: SourceAuthorizationDialogProps) {
  const { workspaceId, source, needsCredential = false, open, onClose, onConnected } = props
  // What was typed, by field name. A missing entry counts as empty.
  const [values, setValues] = useState<CredentialValues>({})
  const [connecting, setConnecting] = useState(false)
  const [error, setError] = useState('')
  /** The end of an attempt that was closed meanwhile must not close the dialog of another. */
  const attempt = useRef(0)
  const way = getWay(source, needsCredential)
  // The other ways have no fields, and an empty list counts as complete, so their button is
  // enabled at once.
  const fields = way === 'credential' ? getCredentialFields(source) : []
  const { icon: Sign, title, text } = WAYS[way]
  const { slug, name } = source.config

  // The component can stay mounted while closed, so everything is reset by hand. This also drops
  // typed secrets from the state.
  const close = () => {
    // Makes a connection still running count as closed. It is not cancelled: its remaining steps
    // go on, but no longer touch this dialog.
    attempt.current += 1
    setValues({})
    setError('')
    setConnecting(false)
    onClose()
  }

  // Gives a source or a promise of one; `connect` awaits both alike.
  const authorize = () => {
    // Asked before the connection, so that a connected source with a requested credential still
    // gets the new one stored.
    if (way === 'credential') {
      // A single key is sent as typed; several fields go as JSON, such as
      // {"username":"a","password":"b"}.
      return getAiApi().saveSourceCredential(workspaceId, slug, buildCredentialText(fields, values))
    }
    // A connected source needs no new authorization and only has to be enabled.
    return isConnectorConnected(source) ? source : getAiApi().authorizeSource(workspaceId, slug)
  }

  const connect = async () => {
    // Repeats the button's conditions, because the form's submit calls this function directly.
    if (connecting || !isCredentialComplete(fields, values)) return
    // From 0 the first attempt gets 1. Closing makes the counter 2 and the next attempt 3, so the
    // first one, still holding 1, no longer counts as shown.
    const own = ++attempt.current
    const isShown = () => own === attempt.current
    setConnecting(true)
    setError('')
    try {
      const connected = await authorize()
      // Enabling needs the authorization to have succeeded, and onConnected may rely on both. If
      // one of these steps rejects, a retry starts again from `authorize`.
      await enableConnectorForWorkspace(workspaceId, slug)
      await onConnected?.(connected)
      // On success `close` also resets `connecting`, so it is not done here.
      if (isShown()) close()
    } catch (failure) {
      // The failure of a closed attempt is dropped, since its message would appear in a dialog it
      // does not belong to.
      if (!isShown()) return
      setError(failureText(failure, '连接失败，请稍后重试'))
      // The typed values are kept, so the user can correct them and try again.
      setConnecting(false)
    }
  }

  return (
    <Dialog
      open={open}
      onOpenChange={next => !next && close()}
      title={
        <span className="flex items-center gap-3">
          <SourceAvatar source={source} size="lg" />
          <span className="min-w-0">连接 {name}</span>
        </span>
      }
      description="授权后，数字伙伴可以在需要时使用它提供的能力。"
      onSubmit={connect}
      footer={
        <>
          <Button disabled={connecting} onClick={close}>
            取消
          </Button>
          <Button
            type="submit"
            // Without a field, Enter would press the first button, which cancels.
            autoFocus={fields.length === 0}
            variant="primary"
            loading={connecting}
            disabled={!isCredentialComplete(fields, values)}
            icon={way === 'oauth' ? <ExternalLink /> : <Check />}
          >
            {connecting ? '连接中' : way === 'oauth' ? '打开授权页面' : '确认连接'}
          </Button>
        </>
      }
    >
      <div className="flex gap-3">
        <Sign className="mt-0.5 size-4 shrink-0 text-muted-foreground" />
        <div>
          <h3 className="font-medium">{title}</h3>
          <p className="mt-0.5 text-muted-foreground">{text}</p>
        </div>
      </div>
      {fields.length > 0 && (
        <div className="mt-4 flex flex-col gap-3">
          {fields.map(field => (
            <Input
              key={field.name}
              type={field.isSecret ? 'password' : 'text'}
              autoComplete="off"
              aria-label={field.label}
              placeholder={field.label}
              value={values[field.name] ?? ''}
              disabled={connecting}
              onChange={({ target }) => setValues({ ...values, [field.name]: target.value })}
            />
          ))}
        </div>
      )}
      {error && <ErrorNote className="mt-4">{error}</ErrorNote>}
    </Dialog>
  )
}
