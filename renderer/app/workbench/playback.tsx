/*
 * Replays a recorded conversation through a real task store into the message panel. Choosing a
 * recording or pressing a button raises the run number, which is the player's key, so each start
 * mounts a new player with its own store. The player stamps each event with the current time, maps
 * it to a task update and hands it to the store; the panel is drawn from the timeline built out of
 * the stored messages. Events go in strictly in recorded order, either after their waits or all at
 * once.
 */
import { useEffect, useMemo, useState } from 'react'
import { useStore } from 'zustand'
import type { SessionEvent } from '../../../common/sessions/session-events'
import { isInterruptedTaskStatus, isTerminalTaskStatus } from '../../conversation/model/task-status'
import { buildConversationTimelineViews } from '../../conversation/model/timeline'
import { ConversationMessagePanel } from '../../conversation/panel/message-panel'
import { emptyTask, openTaskStore } from '../../conversation/testing/replay'
import { mapDrellisEvent } from '../../shell/bridge/map-session-event'
import { Button, Select } from '../../ui'
import { type Recording, recordings } from './recordings'

/**
 * The name is both value and label, and the recording is looked up by it, so names must be unique.
 */
const OPTIONS = recordings.map(({ name }) => ({ value: name, label: name }))

/** Plays what the main process tells of a conversation, by the way that it takes in the chat. */
export function Playback() {
  const [name, setName] = useState<string>()
  // One object, so that the run number and the speed change together. The number only grows, which
  // forces a remount even when the same recording starts again.
  const [{ run, isFast }, setRun] = useState({ run: 0, isFast: false })
  const recording = recordings.find(entry => entry.name === name)
  const start = (fast: boolean) => setRun({ run: run + 1, isFast: fast })
  return (
    <>
      <Select
        aria-label="对话记录"
        className="w-70"
        options={OPTIONS}
        value={name}
        onValueChange={next => {
          setName(next)
          start(false)
        }}
      />
      <Button disabled={!recording} onClick={() => start(false)}>
        重新播放
      </Button>
      <Button disabled={!recording} onClick={() => start(true)}>
        直接看结果
      </Button>
      {recording && <Player key={run} recording={recording} isFast={isFast} />}
    </>
  )
}

function Player({ recording, isFast }: { recording: Recording; isFast: boolean }) {
  // The initializer runs once per mount, so renders during playback keep the same store.
  const [store] = useState(() => openTaskStore())
  useEffect(() => {
    // Empties the task before the first event, so that a repeated run of this effect doesn't
    // append to what was already played.
    store.setState({ currentTask: emptyTask('s1') })
    const { handleTaskUpdate } = store.getState()
    const play = (event: SessionEvent) => {
      const update = mapDrellisEvent(withTime(event))
      // Some events have no counterpart in the task and map to nothing; they are skipped.
      if (update) handleTaskUpdate(update)
    }
    // Ignores the waits and plays everything in this one pass, so there is no timer to clean up.
    if (isFast) {
      for (const { event } of recording.steps) play(event)
      return
    }
    let timer: ReturnType<typeof setTimeout>
    // Each timer is set only after the event before it has played, so waits add up: 300 and then
    // 1500 play at 300 ms and 1800 ms. Running past the last step ends the chain.
    const playFrom = (index: number) => {
      const step = recording.steps[index]
      if (!step) return
      timer = setTimeout(() => {
        play(step.event)
        playFrom(index + 1)
      }, step.wait)
    }
    playFrom(0)
    // At most one timer is pending, so clearing the latest one stops the whole chain.
    return () => clearTimeout(timer)
  }, [store, recording, isFast])

  const task = useStore(store, state => state.currentTask)
  const items = useMemo(() => buildConversationTimelineViews(task?.messages ?? []), [task?.messages])
  if (!task) return null
  return (
    <div className="h-180 w-full overflow-hidden rounded-lg border">
      <ConversationMessagePanel
        items={items}
        isLoading={!isTerminalTaskStatus(task.status)}
        isTerminal={isTerminalTaskStatus(task.status)}
        isInterrupted={isInterruptedTaskStatus(task.status)}
        onAcceptPlan={() => {}}
      />
    </div>
  )
}

/**
 * Shared by all players, so times keep rising from one run to the next.
 */
let lastTime = 0

/** What is played happens now, and no two things at once. */
function withTime(event: SessionEvent): SessionEvent {
  // Two events within the same millisecond, say 1000, get 1000 and 1001. A fast run may therefore
  // get slightly ahead of the clock.
  const timestamp = Math.max(Date.now(), lastTime + 1)
  lastTime = timestamp
  // These two carry their time inside the message, so setting it at the top level would leave the
  // message at its placeholder.
  if (event.type === 'user_message' || event.type === 'plan_submitted') {
    return { ...event, message: { ...event.message, timestamp } }
  }
  return 'timestamp' in event ? { ...event, timestamp } : event
}
