// `npm run dingtalk`: a DingTalk of one's own, and a chat with its robot in the terminal.
import { createInterface } from 'node:readline'
import { LocalDingTalk } from './local-dingtalk'

/**
 * The port is fixed, so the address printed below is the same at each start.
 */
const PORT = 22110

const dingTalk = await LocalDingTalk.start(PORT)
const robot = dingTalk.addRobot()
console.log(`Start Korvane with     KORVANE_DINGTALK_URL=${dingTalk.url}
and give a partner this DingTalk robot:
  Client ID      ${robot.clientId}
  Client Secret  ${robot.clientSecret}
Then write to the partner here. Its first reply is a code, which admits you when it is entered at the desktop.
`)

const terminal = createInterface({ input: process.stdin, output: process.stdout })
robot.on('reply', text => {
  console.log(`\n${text}\n`)
  // The reply has pushed the prompt up, so it is drawn again below.
  terminal.prompt()
})
terminal.on('line', line => {
  // This only warns, since the line goes to the robot either way.
  if (!robot.isConnected) console.log('(No partner is connected yet. The message waits for one.)')
  robot.say('访客', line)
  terminal.prompt()
})
// Ctrl+C, Ctrl+D or the end of piped input closes the interface, and the local DingTalk is closed
// with it.
terminal.on('close', () => dingTalk.close())
terminal.prompt()
