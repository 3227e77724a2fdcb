export { TaskFlowChart } from './task-flow-chart'
