import { LogOut, Menu } from 'lucide-react-native'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { showConfirm } from '@/ui/confirm'
import { HomeHeaderGlassButton } from '@/ui/header-glass-button'
import { NativePullDownMenu } from '@/ui/menus/pull-down-menu'

/** What concerns the account and the app rather than one task. */
export function HomeMenu() {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const { logout, user } = useAuth()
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
  return (
    <NativePullDownMenu
      accessibilityLabel={t('home.menu.open')}
      testID="home.menuButton"
      actions={[
        {
          id: 'sign-out',
          title: t('home.menu.signOut'),
          subtitle: user?.email ?? undefined,
          icon: <LogOut size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.destructive} />,
          destructive: true,
        },
      ]}
      onAction={(id) => {
        if (id === 'sign-out') void signOut()
      }}
    >
      <HomeHeaderGlassButton accessibilityLabel={t('home.menu.open')}>
        <Menu size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
      </HomeHeaderGlassButton>
    </NativePullDownMenu>
  )
}
