import { PageStore } from './page-store'

/** An app that the user is about to make: the flow editor begins with it. */
export interface NewApp {
  name: string
  /** The web page that the flow opens first. */
  url: string
}

class AppManage extends PageStore<{ appInfo: NewApp }> {
  constructor() {
    super({ appInfo: { name: '', url: '' } })
  }

  setAppInfo(appInfo: NewApp) {
    this.set(next => {
      next.appInfo = appInfo
    })
  }
}

export const appManage = new AppManage()
