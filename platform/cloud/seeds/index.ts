/*
 * Puts together the markets' starting stock. One `Assets` store is passed to every maker, which
 * adds its files there and keeps the addresses it gets back.
 */
import type { DigitalHumanPublishPayload } from '../../../common/cloud/role-templates'
import type { CloudSettings } from '../settings'
import { createApps, type StoreApp } from './apps'
import { Assets } from './assets'
import { addIcons } from './icons'
import { addPracticePages } from './practice-pages'
import { createSkills, type MarketSkill } from './skills'
import { createTemplates } from './templates'

/** What the markets hold from the start, with all files that belong to it. */
export interface Seeds {
  assets: Assets
  apps: StoreApp[]
  templates: DigitalHumanPublishPayload[]
  skills: MarketSkill[]
}

export function createSeeds(baseUrl: string, settings: CloudSettings): Seeds {
  const assets = new Assets(baseUrl)
  // Comes before the apps, templates and skills, as their makers take this lookup to fill in
  // picture addresses.
  const icon = addIcons(assets)
  return {
    assets,
    apps: createApps(assets, icon, addPracticePages(assets), settings),
    templates: createTemplates(assets, icon),
    skills: createSkills(assets, icon),
  }
}
