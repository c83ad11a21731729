/*
 * Shows a pull-down menu of account actions and carries out the chosen one: it opens the account
 * sheet, goes to the deletion route, or signs out after a confirmation. Adding an account takes
 * two steps, because the sheet has to be gone before the route changes. A ref carries that wish
 * from the press in the sheet to its closed callback.
 */
import { useRouter } from 'expo-router'
import { LogOut, Menu, UserRoundX, UsersRound } from 'lucide-react-native'
import { useRef, useState } from 'react'
import { AccountSwitcherSheet } from '@/auth/accounts/account-switcher-sheet'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { showConfirm } from '@/ui/confirm'
import { HomeHeaderGlassButton } from '@/ui/header-glass-button'
import { NativePullDownMenu } from '@/ui/menus/pull-down-menu'
import { useHasRunningTasks } from '../data/running-tasks'

/** What concerns the account and the app rather than one task. */
export function HomeMenu() {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const router = useRouter()
  const { logout, user, beginAddAccount } = useAuth()
  const hasRunningTasks = useHasRunningTasks()
  const [showsAccounts, setShowsAccounts] = useState(false)
  // Tells a close that follows the add button from a plain dismissal. Nothing drawn depends on it,
  // so a ref does without another render.
  const addsAccount = useRef(false)
  const icon = { size: iconSize.md, strokeWidth: iconStroke.regular }

  const signOut = async () => {
    const confirmed = await showConfirm({
      title: t('home.menu.signOutTitle'),
      message: t('home.menu.signOutCopy'),
      cancelLabel: t('home.menu.cancel'),
      confirmLabel: t('home.menu.signOut'),
      destructive: true,
      cancelable: true,
    })
    if (confirmed) await logout()
  }
  const choose = (id: string) => {
    // These ids repeat the ones in the actions below. An id without a branch here does nothing, so
    // a new action has to be added in both places.
    if (id === 'accounts') setShowsAccounts(true)
    else if (id === 'delete-account') router.push('/account-deletion')
    else if (id === 'sign-out') void signOut()
  }
  // Only when the sheet is gone: two screens that change at once would show both.
  const continueAdding = () => {
    if (!addsAccount.current) return
    // Cleared before moving on, so that the next plain close of the sheet does not start adding an
    // account again.
    addsAccount.current = false
    beginAddAccount()
    router.push('/add-account')
  }
  return (
    <>
      <NativePullDownMenu
        accessibilityLabel={t('home.menu.open')}
        testID="home.menuButton"
        actions={[
          {
            id: 'accounts',
            title: t('home.menu.accounts'),
            subtitle: user?.email ?? undefined,
            icon: <UsersRound {...icon} color={colors.textSecondary} />,
          },
          {
            id: 'delete-account',
            title: t('home.menu.deleteAccount'),
            icon: <UserRoundX {...icon} color={colors.textSecondary} />,
          },
          {
            id: 'sign-out',
            title: t('home.menu.signOut'),
            icon: <LogOut {...icon} color={colors.destructive} />,
            destructive: true,
          },
        ]}
        onAction={choose}
      >
        <HomeHeaderGlassButton accessibilityLabel={t('home.menu.open')}>
          <Menu size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
        </HomeHeaderGlassButton>
      </NativePullDownMenu>
      <AccountSwitcherSheet
        visible={showsAccounts}
        hasRunningTasks={hasRunningTasks}
        onAddAccount={() => {
          // Set before the sheet is told to hide, so that the mark is already there when onClosed
          // runs.
          addsAccount.current = true
          setShowsAccounts(false)
        }}
        onClose={() => setShowsAccounts(false)}
        onClosed={continueAdding}
      />
    </>
  )
}
