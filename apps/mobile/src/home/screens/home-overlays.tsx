/*
 * Mounts the drawer, sheets and dialogs of the home from parts that are imported on their own,
 * each behind a MountLaterPart with its own open condition. Where a choice leads from one layer to
 * another, it is handed to closeThen, and the layer's onClosed is wired to runChosen, so that the
 * first is gone before the next appears. The state of the account sheet and of logging out is held
 * here, while the teammate and task overlays are driven by their callers.
 */
import { useRouter } from 'expo-router'
import { type ComponentProps, useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { laterPart, MountLaterPart, useReadAhead } from '@/ui/panes/later-part'
import { useCloseFirst } from '@/ui/sheets/use-close-first'
import { useHasRunningTasks } from '../data/tasks/running-tasks'
import type { TaskSelection } from './selection/use-task-selection'
import type { SessionListActions } from './session-actions/use-session-list-actions'
import type { TeammateSheets } from './teammates/teammate-sheets'

const drawer = laterPart(() => import('./header/home-chrome-drawer'))
const accounts = laterPart(() => import('@/auth/accounts/account-switcher-sheet'))
const taskOptions = laterPart(() => import('./session-actions/session-options-sheet'))
const taskName = laterPart(() => import('./session-actions/rename-session-modal'))
const teammateSheets = laterPart(() => import('./teammates/teammate-sheets'))
/**
 * HomeChrome passes these to useReadAhead, so they need not wait for their first opening. The task
 * options are among them although SessionListActionOverlays mounts them: both components share the
 * same module-level part.
 */
const OFTEN_OPENED = [drawer, taskOptions]

interface ChromeProps {
  open: boolean
  onClose(): void
  onOpenSearch(): void
  onOpenTeammates(): void
}

/** The drawer with what concerns the account, and what it leads to. Two layers never change at once. */
export function HomeChrome({ open, onClose, onOpenSearch, onOpenTeammates }: ChromeProps) {
  const router = useRouter()
  const { logout, user, beginAddAccount } = useAuth()
  const hasRunningTasks = useHasRunningTasks()
  useReadAhead(OFTEN_OPENED)
  const [showsAccounts, setShowsAccounts] = useState(false)
  const [loggingOut, setLoggingOut] = useState(false)
  const menu = useCloseFirst(open, onClose)
  // Each layer has a helper of its own, because a choice made in the drawer must wait for the
  // drawer to close, and one made in the account sheet for that sheet.
  const accountSheet = useCloseFirst(showsAccounts, () => setShowsAccounts(false))
  // Turns an action into a press handler that only hands the action over. Choosing the devices,
  // for example, gives menu the push to /devices/manage, and the drawer's onClosed is
  // menu.runChosen.
  const closeThen = (run: () => void) => () => menu.closeThen(run)
  return (
    <>
      <MountLaterPart part={drawer} open={open} onUnavailable={onClose}>
        {({ HomeChromeDrawer }) => (
          <HomeChromeDrawer
            open={open}
            user={user}
            hasRunningTasks={hasRunningTasks}
            loggingOut={loggingOut}
            onClose={onClose}
            onClosed={menu.runChosen}
            onOpenSearch={closeThen(onOpenSearch)}
            onOpenTeammates={closeThen(onOpenTeammates)}
            onOpenAccounts={closeThen(() => setShowsAccounts(true))}
            onOpenDevices={closeThen(() => router.push('/devices/manage'))}
            onOpenPlugins={closeThen(() => router.push('/plugins'))}
            onOpenSettings={closeThen(() => router.push('/settings'))}
            onDeleteAccount={closeThen(() => router.push('/account-deletion'))}
            onLogout={() => {
              // Logging out does not go through closeThen: the drawer is told of the wait through
              // loggingOut instead. The flag is cleared in finally, so it does not stay set when
              // logout fails.
              setLoggingOut(true)
              void logout().finally(() => setLoggingOut(false))
            }}
          />
        )}
      </MountLaterPart>
      <MountLaterPart part={accounts} open={showsAccounts} onUnavailable={() => setShowsAccounts(false)}>
        {({ AccountSwitcherSheet }) => (
          <AccountSwitcherSheet
            visible={showsAccounts}
            hasRunningTasks={hasRunningTasks}
            onAddAccount={() =>
              accountSheet.closeThen(() => {
                beginAddAccount()
                router.push('/add-account')
              })
            }
            onClose={() => setShowsAccounts(false)}
            onClosed={accountSheet.runChosen}
          />
        )}
      </MountLaterPart>
    </>
  )
}

/** The list of all teammates, and the forms for new ones. */
export function HomeTeammates(props: ComponentProps<typeof TeammateSheets>) {
  // What is asked for doubles as the open state: null means closed. A part that cannot be had puts
  // it back to null, so that the request does not linger.
  return (
    <MountLaterPart part={teammateSheets} open={props.asked !== null} onUnavailable={() => props.onAsk(null)}>
      {({ TeammateSheets: Sheets }) => <Sheets {...props} />}
    </MountLaterPart>
  )
}

/** The sheet and the dialog of one task of the list. */
export function SessionListActionOverlays({
  actions,
  onSelect,
}: {
  actions: SessionListActions
  onSelect?: TaskSelection['start']
}) {
  const { actionSheetSession, renameSessionTarget } = actions
  // Null is the closed state, so a close by the user and a part that is unavailable end in the
  // same way.
  const closeOptions = () => actions.setActionSheetSession(null)
  return (
    <>
      <MountLaterPart part={taskOptions} open={actionSheetSession !== null} onUnavailable={closeOptions}>
        {({ SessionOptionsPresenter }) => (
          <SessionOptionsPresenter
            session={actionSheetSession}
            onAction={actions.handleSessionSheetAction}
            onClose={closeOptions}
            onClosed={actions.handleSessionSheetClosed}
            onSelect={onSelect}
          />
        )}
      </MountLaterPart>
      <MountLaterPart part={taskName} open={renameSessionTarget !== null} onUnavailable={actions.closeRenameSession}>
        {({ RenameSessionModal }) => (
          <RenameSessionModal
            visible={renameSessionTarget !== null}
            draft={actions.renameSessionDraft}
            saving={false}
            onChangeDraft={actions.setRenameSessionDraft}
            onConfirm={actions.confirmRenameSession}
            onCancel={actions.closeRenameSession}
          />
        )}
      </MountLaterPart>
    </>
  )
}
