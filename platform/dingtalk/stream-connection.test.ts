/*
 * Connects a real `StreamConnection` to the local DingTalk and watches it from the server's side:
 * `openings` counts the tickets asked for, so 2 means that the client has given up its first
 * stream and come back, and `answers` holds the frames it sent.
 */
import { expect, it, onTestFinished } from 'vitest'
import { StreamConnection } from './stream-connection'
import { LocalDingTalk } from './testing/local-dingtalk'

async function connect() {
  const dingTalk = await LocalDingTalk.start()
  const robot = dingTalk.addRobot()
  const connection: StreamConnection = new StreamConnection({
    url: dingTalk.url,
    clientId: robot.clientId,
    clientSecret: robot.clientSecret,
    onCallback: ({ messageId = '' }) => connection.confirm(messageId),
    onTrouble: () => {},
  })
  // Registered before connecting, so it also cleans up after a failed connect. Disconnecting first
  // keeps the client from retrying when the server goes.
  onTestFinished(() => {
    connection.disconnect()
    dingTalk.close()
  })
  await connection.connect()
  return { dingTalk, robot, connection }
}

it('leaves a stream that no longer answers', async () => {
  const { dingTalk, robot, connection } = await connect()
  // Ten beats exceed the three unanswered pings allowed, so the stream survives only if answers
  // reset the count.
  for (let beat = 0; beat < 10; beat++) {
    connection.ping()
    // By then DingTalk has answered the ping.
    connection.confirm('any')
    await expect.poll(() => robot.answers.length).toBe(beat + 1)
  }
  expect(dingTalk.openings).toBe(1)
  robot.fallSilent()
  for (let beat = 0; beat < 4; beat++) connection.ping()
  await expect.poll(() => dingTalk.openings).toBe(2)
})

it('answers in the frames of DingTalk’s own client, and moves when it is told to', async () => {
  const { dingTalk, robot } = await connect()
  robot.sendSystem('ping')
  robot.sendSystem('disconnect')
  await expect.poll(() => dingTalk.openings).toBe(2)
  // The new socket may not be accepted yet; the robot then keeps the message and sends it on
  // arrival.
  robot.say('ann', '你好')

  const answer = (headers: object, data: string) => ({ code: 200, headers, message: 'OK', data })
  const contentType = 'application/json'
  await expect
    .poll(() => robot.answers)
    .toEqual([
      answer({ topic: 'ping', messageId: 'ping', contentType }, '{"opaque":"123"}'),
      answer({ contentType, messageId: expect.any(String) }, '{"response":{"status":"SUCCESS"}}'),
    ])
})
