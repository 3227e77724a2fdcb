import type { DigitalHumanRoleProfile } from '../digital-humans/role-template'

/** Whether a partner has a material library. It has one until its role says no. */
export const isMaterialLibraryOn = (role: DigitalHumanRoleProfile | null | undefined): boolean =>
  role?.capabilities?.materialLibrary !== false && role?.toolScope?.features?.materialLibrary !== false
