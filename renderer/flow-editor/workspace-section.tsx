/*
 * Lets the user choose a partner's directory and keeps both the list and the choice in taskStore.
 * On mount it refreshes the workspace store, copies the select items over and only then shows the
 * select.
 */
import { useEffect, useId, useState } from 'react'
import { usePageState } from '../shell/stores/page-store'
import { workSpaceStore } from '../shell/stores/workspace-store'
import { Select } from '../ui'
import { taskStore } from './model/task-store'

/** In whose Chrome, and so with whose logins, steps are picked and tried. */
export function WorkspaceSection() {
  const id = useId()
  const partners = usePageState(taskStore, state => state.workspaceList)
  const chosen = usePageState(taskStore, state => state.currentWkpDir)
  const [settled, setSettled] = useState(false)
  useEffect(() => {
    let gone = false
    // A failed refresh becomes an empty list, so the select still appears, with the placeholder
    // for no workspaces.
    void workSpaceStore
      .ensureFresh()
      .then(
        () => workSpaceStore.workspaceSelectItems,
        () => [],
      )
      .then(items => {
        // An answer that arrives after unmounting is dropped, so it can't refill a store that the
        // page has already reset.
        if (gone) return
        taskStore.setWorkspaceList(items)
        setSettled(true)
      })
    return () => {
      gone = true
    }
  }, [])
  if (!settled) return null

  const options = partners
    .filter(({ ownerDir }) => ownerDir)
    .map(({ wkpName, ownerDir }) => ({ value: ownerDir, label: wkpName }))
  return (
    <>
      <label htmlFor={id} className="shrink-0 text-muted-foreground">
        工作目录:
      </label>
      <Select
        id={id}
        className="w-44"
        options={options}
        placeholder={options.length === 0 ? '暂无工作区' : '请选择工作区'}
        value={chosen}
        onValueChange={profile => taskStore.setCurrentWkpDir(profile)}
      />
    </>
  )
}
