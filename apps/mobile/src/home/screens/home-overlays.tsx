import { useRouter } from 'expo-router'
import { useRef, useState } from 'react'
import { AccountSwitcherSheet } from '@/auth/accounts/account-switcher-sheet'
import { useAuth } from '@/auth/auth-context'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import { useHasRunningTasks } from '../data/tasks/running-tasks'
import { HomeChromeDrawer } from './header/home-chrome-drawer'
import type { TaskSelection } from './selection/use-task-selection'
import { RenameSessionModal } from './session-actions/rename-session-modal'
import { SessionOptionsPresenter } from './session-actions/session-options-sheet'
import type { SessionListActions } from './session-actions/use-session-list-actions'

interface ChromeProps {
  open: boolean
  onClose(): void
  onOpenSearch(): void
}

/** The drawer with what concerns the account, and what it leads to. Two layers never change at once. */
export function HomeChrome({ open, onClose, onOpenSearch }: ChromeProps) {
  const router = useRouter()
  const { logout, user, beginAddAccount } = useAuth()
  const hasRunningTasks = useHasRunningTasks()
  const [showsAccounts, setShowsAccounts] = useState(false)
  const [loggingOut, setLoggingOut] = useState(false)
  const afterDrawer = useRef<(() => void) | null>(null)
  const afterAccounts = useRef<(() => void) | null>(null)
  const runOnce = (action: typeof afterDrawer) => () => {
    const run = action.current
    action.current = null
    run?.()
  }
  const closeThen = (run: () => void) => () => {
    afterDrawer.current = run
    onClose()
  }
  return (
    <>
      <MountOnFirstOpen open={open}>
        {() => (
          <HomeChromeDrawer
            open={open}
            user={user}
            hasRunningTasks={hasRunningTasks}
            loggingOut={loggingOut}
            onClose={onClose}
            onClosed={runOnce(afterDrawer)}
            onOpenSearch={closeThen(onOpenSearch)}
            onOpenAccounts={closeThen(() => setShowsAccounts(true))}
            onOpenDevices={closeThen(() => router.push('/devices/manage'))}
            onOpenPlugins={closeThen(() => router.push('/plugins'))}
            onOpenSettings={closeThen(() => router.push('/settings'))}
            onDeleteAccount={closeThen(() => router.push('/account-deletion'))}
            onLogout={() => {
              setLoggingOut(true)
              void logout().finally(() => setLoggingOut(false))
            }}
          />
        )}
      </MountOnFirstOpen>
      <MountOnFirstOpen open={showsAccounts}>
        {() => (
          <AccountSwitcherSheet
            visible={showsAccounts}
            hasRunningTasks={hasRunningTasks}
            onAddAccount={() => {
              afterAccounts.current = () => {
                beginAddAccount()
                router.push('/add-account')
              }
              setShowsAccounts(false)
            }}
            onClose={() => setShowsAccounts(false)}
            onClosed={runOnce(afterAccounts)}
          />
        )}
      </MountOnFirstOpen>
    </>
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
  return (
    <>
      <MountOnFirstOpen open={actionSheetSession !== null}>
        {() => (
          <SessionOptionsPresenter
            session={actionSheetSession}
            onAction={actions.handleSessionSheetAction}
            onClose={() => actions.setActionSheetSession(null)}
            onClosed={actions.handleSessionSheetClosed}
            onSelect={onSelect}
          />
        )}
      </MountOnFirstOpen>
      <MountOnFirstOpen open={renameSessionTarget !== null}>
        {() => (
          <RenameSessionModal
            visible={renameSessionTarget !== null}
            draft={actions.renameSessionDraft}
            saving={false}
            onChangeDraft={actions.setRenameSessionDraft}
            onConfirm={actions.confirmRenameSession}
            onCancel={actions.closeRenameSession}
          />
        )}
      </MountOnFirstOpen>
    </>
  )
}
