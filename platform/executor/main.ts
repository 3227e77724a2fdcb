import { ACTUATOR_PORT, EXECUTOR_ENVIRONMENT } from '../../common/apps/executor-contract'
import { Reporter } from './reporter'
import { runTask } from './run-task'
import { readTaskFile, type Task } from './task-file'

/** The user reads this line in the run's log. */
function refuse(reason: string): never {
  console.error(reason)
  process.exit(2)
}

/** Commands, Python and Chrome inherit the environment. */
function takeFromEnvironment(name: string): string {
  const value = process.env[name] ?? ''
  delete process.env[name]
  return value
}

function readTask(): Task {
  const key = takeFromEnvironment(EXECUTOR_ENVIRONMENT.key)
  const iv = takeFromEnvironment(EXECUTOR_ENVIRONMENT.iv)
  takeFromEnvironment('KORVANE_ACCOUNT_KEY')
  takeFromEnvironment('KORVANE_ACCOUNT_IV')
  const [flag, path] = process.argv.slice(2)
  if (flag !== '-p' || path === undefined) refuse('执行器的启动参数有误，应为：-p <任务文件>')
  if (path === '') refuse('本机没有这个应用的流程文件，请联网后刷新应用列表再试')
  try {
    return readTaskFile(path, key, iv)
  } catch {
    refuse('任务文件无法读取，请重新运行应用')
  }
}

// A program that is gone takes the other end of these pipes with it, and Chrome is still to be closed.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})

const task = readTask()
const port = Number(process.env[EXECUTOR_ENVIRONMENT.port]) || ACTUATOR_PORT
const secret = takeFromEnvironment(EXECUTOR_ENVIRONMENT.secret)
const reporter = await Reporter.connect(port, secret, task).catch(() => refuse('执行器连接不上主程序，请重新运行应用'))
process.exit(await runTask(task, reporter))
