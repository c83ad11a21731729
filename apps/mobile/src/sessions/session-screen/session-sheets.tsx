/*
 * Keeps the session's sheets mounted side by side, outside the conversation's layout. The shared
 * store holds a single value, so setting another kind replaces the one before. Several sheets wait
 * until the session is known, and leaving is offered only where the computer is a shared task's
 * peer.
 */
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { useStore } from '@/lib/use-store'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import { TeamSheet } from '../team/team-sheet'
import { GoalSheet } from './goals/goal-sheet'
import { LeaveJoinedTask } from './menu/leave-joined-task'
import { SessionMenuSheet } from './menu/session-menu-sheet'
import { SessionMoveSheet } from './menu/session-move-sheet'
import { SessionTagsSheet } from './menu/session-tags-sheet'
import { SessionSearch } from './search/session-search'
import { useSessionScreen } from './session-screen-context'
import { NativePermissionSheet } from './settings/native-permission-sheet'
import { SessionModelSheet } from './settings/session-model-sheet'
import { SideChatsSheet } from './side-chats/side-chats-sheet'

/** The sheets that the screen can open; which one is open stands in the screen's state. */
export function SessionSheets() {
  const { place, session } = useSessionScreen()
  return (
    <>
      <SessionMenuSheet />
      <SessionTagsSheet />
      <SessionMoveSheet />
      {session ? <SideChatsSheet /> : null}
      <SessionSearch />
      {session ? <NativePermissionSheet /> : null}
      {session ? <SessionModelSheet /> : null}
      {session ? <GoalSheet /> : null}
      {session ? <OwnTeamSheet /> : null}
      {isSharedTaskPeer(place.deviceId) ? <LeaveJoinedTask /> : null}
    </>
  )
}

/**
 * The wrapper is given a function, so the team sheet is not built before the wrapper asks for it.
 * The open state goes to the sheet as well, which can thus be told to close while it is still
 * mounted.
 */
function OwnTeamSheet() {
  const { sheet } = useSessionScreen()
  const isOpen = useStore(sheet, (open) => open?.kind === 'team')
  return (
    <MountOnFirstOpen open={isOpen}>
      {() => <TeamSheet visible={isOpen} onClose={() => sheet.set(null)} />}
    </MountOnFirstOpen>
  )
}
