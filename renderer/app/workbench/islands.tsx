/*
 * Shows one island for each dialog behaviour, each opened from its own button. A click measures
 * the button, selects the menu view and makes the island visible; the menu leads on to a note
 * view. Closing takes two steps: visibility goes first, and the island is unmounted only when it
 * reports that its exit is complete.
 */
import { useState } from 'react'
import { IslandFollowUpContentView } from '../../rich-content/islands/follow-up-view'
import { Island } from '../../rich-content/islands/island'
import { IslandContentView } from '../../rich-content/islands/island-views'
import { appToast } from '../../shell/feedback/toast'
import { Button } from '../../ui'
import { Group, Line } from './specimen'

/**
 * The const assertion keeps each behavior a literal type, from which the props of IslandSpecimen
 * are derived. The behavior is also the React key and the line title, so it must be unique.
 */
const BEHAVIORS = [
  { behavior: 'back-or-close', title: '先返回，再关闭' },
  { behavior: 'close-only', title: '直接关闭' },
  { behavior: 'none', title: '不是对话框' },
] as const

export const Islands = () => (
  <Group id="islands" title="浮岛">
    {BEHAVIORS.map(specimen => (
      <Line key={specimen.behavior} title={specimen.behavior}>
        <IslandSpecimen {...specimen} />
      </Line>
    ))}
  </Group>
)

/** An island with two views that grows out of its button. */
function IslandSpecimen({ behavior, title }: (typeof BEHAVIORS)[number]) {
  // Set means the island is mounted, undefined means it is not. It also serves as the shape the
  // menu morphs from, so it has to outlive the closing: clearing it in close would remove the
  // island before its exit had played.
  const [origin, setOrigin] = useState<DOMRect>()
  const [visible, setVisible] = useState(false)
  // Pointer presses outside dismiss the island only while this is 'menu'.
  const [view, setView] = useState('menu')
  // Kept outside the island, so a draft survives closing and reopening. Only editing or the delete
  // action changes it; submitting leaves it in place.
  const [note, setNote] = useState('')
  const close = () => setVisible(false)
  // Takes the action first and returns the handler for the text, so both submit buttons share one
  // body: submit('已保存') called with 'abc' shows “已保存：abc” and closes.
  const submit = (action: string) => (text: string) => {
    appToast.info(`${action}：${text}`)
    close()
  }
  return (
    <div className="relative">
      <Button
        onClick={event => {
          setOrigin(event.currentTarget.getBoundingClientRect())
          // Submitting a note closes the island with the view still on 'note', so each opening has
          // to reset it.
          setView('menu')
          setVisible(true)
        }}
      >
        {title}
      </Button>
      {origin && (
        <div className="absolute top-0 left-48 z-(--z-island)">
          <Island
            label={title}
            activeViewId={view}
            isVisible={visible}
            dialogBehavior={behavior}
            overlayZIndex="var(--z-island-overlay)"
            dismissOnPointerDownOutside={view === 'menu'}
            onRequestBack={() => {
              setView('menu')
              // Here view is still the value of this render, not the one just set: the answer is
              // true when leaving 'note' and false when the menu was already showing.
              return view !== 'menu'
            }}
            onRequestClose={close}
            onExitComplete={() => setOrigin(undefined)}
          >
            <IslandContentView id="menu" anchorX="left" morphFrom={origin} className="flex gap-1 p-1">
              <Button variant="ghost" size="sm" onClick={() => setView('note')}>
                写备注
              </Button>
              <Button variant="ghost" size="sm" onClick={close}>
                收起
              </Button>
            </IslandContentView>
            <IslandFollowUpContentView
              id="note"
              value={note}
              onValueChange={setNote}
              onCancel={() => setView('menu')}
              onSubmit={submit('已保存')}
              onSubmitAndSend={submit('已发送')}
              onDelete={() => setNote('')}
              blockOutsideInteraction
            />
          </Island>
        </div>
      )}
    </div>
  )
}
