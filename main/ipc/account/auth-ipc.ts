import { errorText } from '../../../common/error-text'
import { auth, rememberedPassword } from '../../../common/ipc/channels/auth'
import { pushes } from '../../../common/ipc/channels/pushes'
import { desktopShell } from '../../../platform/desktop-shell/main'
import type { AuthService } from '../../account/auth-service'
import type { RememberedPassword } from '../../account/remembered-password'
import { setAuthExpiredHandler } from '../../cloud/cloud-request'
import { handleFamily } from '../../desktop/handle-family'
import { pushToPage } from '../../desktop/push'
import type { MainWindow } from '../../desktop/windows/main-window'
import { log } from '../../logging/product-log'
import type { AiSessionService } from '../../partners/facade/ai-session-service'
import { SignedInGate, type UnattendedWork } from './signed-in-gate'

export interface AccountServices {
  authService: AuthService
  rememberedPassword: RememberedPassword
  mainWindow: Pick<MainWindow, 'getWindow'>
  unattendedWork: UnattendedWork
  /** The language model that comes with the account. */
  accountModel: Pick<AiSessionService, 'ensureServerManagedLlmConnection' | 'clearServerManagedLlmAccess'>
}

export function registerAuthIpc(services: AccountServices): void {
  const { authService, mainWindow, accountModel } = services
  const gate = new SignedInGate(services.unattendedWork)
  const storedToken = () => authService.getProfile()?.token

  const signOut = async () => {
    await gate.close()
    await accountModel.clearServerManagedLlmAccess()
    authService.clearProfile()
  }

  const logModelFailure = (error: unknown) =>
    log.error('[cloud-llm-main] auth:set-profile managed LLM bootstrap failed', errorText(error))
  const renewAccountModel = async () => {
    await accountModel.clearServerManagedLlmAccess().catch(logModelFailure)
    // The sign-in doesn't wait for a slow cloud. Whoever needs the model joins this request.
    accountModel.ensureServerManagedLlmConnection('auth:set-profile').catch(logModelFailure)
  }

  setAuthExpiredHandler(token => {
    // The request that noticed it goes on, so nothing may fail here.
    try {
      // A late reply to a request of an earlier login says nothing of this one.
      if (token !== storedToken() || !gate.slam()) return
      pushToPage(mainWindow.getWindow()?.page, pushes.authExpired)
    } catch (error) {
      log.error('[auth] expired login could not be handled', error)
    }
  })

  handleFamily(auth, {
    getProfile: () => authService.getProfile(),
    async setProfile(_context, profile) {
      if (authService.setProfile(profile)) await renewAccountModel()
      return {}
    },
    async verified() {
      if (storedToken()) await gate.open()
    },
    invalidate: signOut,
    suspend: () => gate.close(),
    async clearProfile() {
      await signOut()
      const { app } = desktopShell()
      if (app.isPackaged) app.relaunch()
      // The ordered quit still writes what sessions hold in memory.
      app.quit()
      return {}
    },
  })
  const { rememberedPassword: remembered } = services
  handleFamily(rememberedPassword, {
    read: () => remembered.read(),
    write: (_, password) => remembered.write(password),
    remove: () => remembered.remove(),
  })
}
