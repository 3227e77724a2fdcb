import { release } from 'node:os'
import { APP_VERSION } from '../../../common/app-constants'

/** Tells the model which version of the program it works in, and on what system. */
export const getDrellisAgentEnvironmentMarker = (): string =>
  `<drellis_agent_environment version="${APP_VERSION}" platform="${process.platform}" arch="${process.arch}" os_version="${release()}" />`
