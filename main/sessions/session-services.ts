import type { ExtraServices } from './extra-services'
import type { RegistryServices } from './registry/registry-services'
import type { SettingServices } from './settings/setting-services'
import type { TurnServices } from './turns/turn-services'

/**
 * Every service of the session manager. Each is a class that implements its `Service` and gets the ones it needs through
 * its constructor. They form circles, so a service calls another only while it works, never while it is being built.
 */
export interface SessionServices extends RegistryServices, TurnServices, SettingServices, ExtraServices {}

/** What the class behind a service implements: `class MessageClock implements Service<'clock'>`. */
export type Service<Name extends keyof SessionServices> = SessionServices[Name]
