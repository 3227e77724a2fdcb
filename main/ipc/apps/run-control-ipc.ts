import { playwright } from '../../../common/ipc/channels/system'
import type { ActuatorServerAdapter } from '../../apps/executor/actuator-server-adapter'
import { handleFamily } from '../../desktop/handle-family'

const { stopActuator, getRunningInstances } = playwright

/** The browser's channels that concern runs in progress and need no Chrome of the program's own. */
export function registerRunControlIpc(executor: ActuatorServerAdapter): void {
  handleFamily(
    { stopActuator, getRunningInstances },
    {
      stopActuator: (_context, partner) => executor.stopActuator(partner),
      getRunningInstances: () => executor.getRunningInstances(),
    },
  )
}
