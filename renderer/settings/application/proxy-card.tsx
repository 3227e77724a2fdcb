/*
 * Lets the user edit the network proxy and stores it through the desktop settings API. ProxyCard
 * loads the settings and shows either the form or a retry. ProxyForm keeps two copies, the stored
 * one and the edited one, and their difference decides whether there is something to save or
 * reset. Saving runs through checking, storing and reading back.
 */
import { useState } from 'react'
import { getDesktopSettingsApi } from '../../shell/bridge/bridge'
import { failureText } from '../../shell/feedback/error-text'
import { Button } from '../../ui'
import { SettingsCard, SettingsCardFooter, SettingsInput, SettingsToggle } from '../controls'
import { NotLoaded } from '../panel'
import { toast } from '../services/notices'
import { useTranslation } from '../services/translator'
import { useLoaded } from '../use-loaded'
import {
  isSameProxyForm,
  type ProxyFormState,
  toNetworkProxySettings,
  toProxyFormState,
  validateProxyUrl,
} from './proxy-form'

/**
 * Used for the first load and again after saving. It stands outside the component, so useLoaded
 * gets the same function at each render.
 */
const loadProxy = async () => toProxyFormState(await getDesktopSettingsApi().getNetworkProxySettings())

/**
 * The form is mounted only once there is a value, because it takes its initial state from it.
 */
export function ProxyCard() {
  const { value, error, reload } = useLoaded(loadProxy)
  return value ? <ProxyForm stored={value} /> : <NotLoaded error={error} onRetry={reload} />
}

function ProxyForm({ stored }: { stored: ProxyFormState }) {
  const { t } = useTranslation()
  // The stored prop counts only at the first render; from then on saved is what the form is
  // compared with.
  const [saved, setSaved] = useState(stored)
  const [form, setForm] = useState(stored)
  const [error, setError] = useState<string>()
  const [saving, setSaving] = useState(false)
  const isDirty = !isSameProxyForm(form, saved)
  // Maps the keys that validateProxyUrl returns to translated texts, so a new key needs an entry
  // here.
  const faults = {
    proxyErrorFormat: t('settings.network.proxyErrorFormat'),
    proxyErrorProtocol: t('settings.network.proxyErrorProtocol'),
  }

  // Also serves the reset button, which passes all of saved and so ends in a clean form. The
  // result is worked out first because form still holds the old values after setForm.
  const change = (changed: Partial<ProxyFormState>) => {
    const next = { ...form, ...changed }
    setForm(next)
    // Both buttons are off in a clean form, and nothing else would take the error away.
    if (isSameProxyForm(next, saved)) setError(undefined)
  }

  async function save() {
    // The HTTP address is checked first, and the HTTPS address only if that one has no fault, so
    // one error shows at a time.
    const fault = validateProxyUrl(form.httpProxy) ?? validateProxyUrl(form.httpsProxy)
    // Without a fault this sets undefined and so clears the error of an earlier attempt.
    setError(fault && faults[fault])
    if (fault) return
    setSaving(true)
    try {
      await getDesktopSettingsApi().setNetworkProxySettings(toNetworkProxySettings(form))
      // Spaces around the texts are dropped on the way to the store, so the form takes over what
      // was really stored. Both copies become the same object, which leaves the form clean.
      const now = await loadProxy()
      setSaved(now)
      setForm(now)
      toast.success('代理设置已保存')
    } catch (failure) {
      // The typed values are kept and still differ from saved, so the user can try again.
      setError(failureText(failure, 'Failed to save'))
    } finally {
      setSaving(false)
    }
  }

  // Gives false while the proxy is off, and React draws nothing for that. The texts remain in form
  // and are back when the switch is turned on again.
  const field = (name: Exclude<keyof ProxyFormState, 'enabled'>, label: string, placeholder: string) =>
    form.enabled && (
      <SettingsInput
        inCard
        label={label}
        placeholder={placeholder}
        disabled={saving}
        value={form[name]}
        onChange={text => change({ [name]: text })}
      />
    )

  return (
    <SettingsCard>
      <div>
        <SettingsToggle
          label={t('settings.network.httpProxy')}
          description={t('settings.network.httpProxyDesc')}
          checked={form.enabled}
          disabled={saving}
          onCheckedChange={enabled => change({ enabled })}
          className="pb-0.5"
        />
        <p className="px-4 pb-3 text-muted-foreground text-xs">
          代理用于模型请求和智能体运行的命令，从下一轮对话起生效；页面和云端服务不经过代理。
        </p>
      </div>
      {field('httpProxy', t('settings.network.httpProxyLabel'), t('settings.network.proxyPlaceholder'))}
      {field('httpsProxy', t('settings.network.httpsProxyLabel'), t('settings.network.proxyPlaceholder'))}
      {field('noProxy', t('settings.network.bypassRules'), t('settings.network.bypassPlaceholder'))}
      {(isDirty || error) && (
        <SettingsCardFooter>
          {error && (
            <p role="alert" className="wrap-anywhere mr-auto text-destructive-text text-xs">
              {error}
            </p>
          )}
          <Button size="sm" variant="ghost" disabled={!isDirty || saving} onClick={() => change(saved)}>
            {t('common.reset')}
          </Button>
          <Button size="sm" variant="primary" disabled={!isDirty} loading={saving} onClick={save}>
            {saving ? t('common.saving') : t('common.save')}
          </Button>
        </SettingsCardFooter>
      )}
    </SettingsCard>
  )
}
