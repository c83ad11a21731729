/*
 * Draws the header of a folder in the home list and adds the gestures that its kind allows. A
 * project is wrapped for swiping and, where the order is the user's own, for carrying as well;
 * other kinds get the bare header. All paths end in the same Header, which fills in FolderHeader
 * and, when folded, shows the state of the tasks inside.
 */
import { SquarePen } from 'lucide-react-native'
import { View } from 'react-native'
import { GestureDetector } from 'react-native-gesture-handler'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import type { SwipeRowRegistry } from '@/sessions/store/lists/session-row-actions'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { StatusDot } from '@/ui/notices/status-dot'
import type { HomeFolderRow } from '../../data/list/home-rows'
import type { HomeProjectMachineIdentity } from '../../data/list/project-machines'
import { resolveMobileCollapsedGroupStatus } from '../../data/list/row-status'
import { HomeProjectMachineLabel } from '../../data/menus/home-project-machine-label'
import { type ProjectDrag, useProjectDragGesture } from '../drag/use-project-drag'
import { SwipeableProjectHeader } from '../swipe/swipeable-project-header'
import { FolderHeader } from './folder-header'
import { StatusGlyph } from './status-glyph'

interface ProjectRowProps {
  row: HomeFolderRow
  collapsed: boolean
  machine?: HomeProjectMachineIdentity
  registry: SwipeRowRegistry
  /** Null where projects are not in the user's own order. */
  drag: ProjectDrag | null
  onToggle(projectKey: string): void
  /** Begins a task in the project's folder. */
  onNewTask(row: HomeFolderRow): void
  /** All tasks of the folder, not only the recent ones. */
  onOpenTasks(row: HomeFolderRow): void
  onSearch(row: HomeFolderRow): void
}

/** A project's header: folded by a tap, dragged aside for more, and carried to another place. */
export function ProjectRow(props: ProjectRowProps) {
  const { row, registry, drag, onOpenTasks, onSearch } = props
  // Kinds other than a project leave here, so neither swipe nor drag reaches them. Header repeats
  // this test for holds, and the two must stay in step.
  if (row.kind !== 'project') return <Header {...props} />
  return (
    <SwipeableProjectHeader
      projectKey={row.project.key}
      registry={registry}
      onNewTask={beginnerOf(props)}
      onOpenTasks={() => onOpenTasks(row)}
      onSearch={() => onSearch(row)}
    >
      {drag ? <CarriedHeader {...props} drag={drag} /> : <Header {...props} />}
    </SwipeableProjectHeader>
  )
}

/** Absent where nobody knows in which folder a task would begin. */
const beginnerOf = ({ row, onNewTask }: ProjectRowProps) =>
  row.kind === 'project' && row.project.workingDir && row.project.deviceId ? () => onNewTask(row) : undefined

function CarriedHeader(props: ProjectRowProps & { drag: ProjectDrag }) {
  const { drag, row } = props
  const { key, title, sessionCount: count } = row.project
  // Reduced to yes or no for this row, which fades while its own key is the one being carried.
  const isCarried = useStore(drag.state, (state) => state?.key === key)
  const gesture = useProjectDragGesture(drag, { key, title, count })
  // The ref files the view under the project's key and returns the function that removes it, so
  // the map holds no headers that have left the screen. As the ref is a new function in every
  // render, React removes and files the view again each time. The view must not be collapsed, or
  // there would be no native view to refer to; pan-y leaves vertical scrolling to the browser.
  return (
    <GestureDetector gesture={gesture} touchAction="pan-y">
      <View
        collapsable={false}
        ref={(view) => {
          if (view) drag.headers.set(key, view)
          return () => void drag.headers.delete(key)
        }}
        style={isCarried && { opacity: 0.4 }}
      >
        <Header {...props} />
      </View>
    </GestureDetector>
  )
}

function Header(props: ProjectRowProps) {
  const { row, collapsed, machine, drag, onToggle } = props
  const { t } = useTranslation()
  // Undefined without a working folder or a device. FolderHeader then gets no action and draws no
  // button, just as the swipe gets no way to begin a task.
  const begin = beginnerOf(props)
  const { key, title, sessionCount, sessions } = row.project
  // An open folder shows its tasks, so their state is summed up just for a folded one. Null leaves
  // out both the pulsing dot and the glyph below.
  const hidden = collapsed ? resolveMobileCollapsedGroupStatus(sessions, remoteSessionStore.isSessionRunning) : null
  return (
    <FolderHeader
      kind={row.kind}
      title={title || t('home.list.noProject')}
      count={sessionCount}
      collapsed={collapsed}
      holds={drag !== null && row.kind === 'project'}
      onToggle={() => onToggle(key)}
      action={
        begin && {
          ...{ label: t('devices.list.projectActions.newTask'), Icon: SquarePen },
          ...{ onPress: begin, testID: 'home.projectNewTask' },
        }
      }
      testID="home.projectHeader"
    >
      {machine ? <HomeProjectMachineLabel {...machine} /> : null}
      {hidden?.running ? <StatusDot tone="busy" pulsing /> : null}
      {hidden?.dot ? <StatusGlyph status={hidden.dot} /> : null}
    </FolderHeader>
  )
}
