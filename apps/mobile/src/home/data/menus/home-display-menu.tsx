import type { ReactNode } from 'react'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { NativePullDownMenu } from '@/ui/menus/pull-down-menu'
import type { PullDownMenuAction } from '@/ui/menus/pull-down-menu-action'

interface HomeDisplayMenuProps {
  actions: PullDownMenuAction[]
  onAction(id: string): void
  accessibilityLabel: string
  /** The icon, with a dot while filters are in force. */
  children: ReactNode
}

/** The button at the end of the home's header, with everything about how the list looks. */
export function HomeDisplayMenu({ children, ...menu }: HomeDisplayMenuProps) {
  return (
    <NativePullDownMenu {...menu} testID="home.displaySettingsButton">
      <HomeHeaderGlassButton accessibilityLabel={menu.accessibilityLabel}>{children}</HomeHeaderGlassButton>
    </NativePullDownMenu>
  )
}
