import { List, Search } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import type { SwipeRowRegistry } from '@/sessions/store/lists/session-row-actions'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { SwipeableRow } from './swipeable-row'

interface HeaderProps {
  projectKey: string
  registry: SwipeRowRegistry
  onOpenTasks(): void
  onSearch(): void
  children: ReactNode
}

const COUNTS = { leading: 2, trailing: 0 }

/** A project's header; dragged to the right, it offers all of its tasks and a search among them. */
export function SwipeableProjectHeader(props: HeaderProps) {
  const { projectKey, registry, onOpenTasks, onSearch } = props
  const { colors } = useTheme()
  const { t } = useTranslation()
  const face = { fill: colors.swipeActionNeutral, color: colors.swipeActionText }
  return (
    <SwipeableRow
      rowKey={`project:${projectKey}`}
      registry={registry}
      counts={COUNTS}
      leftInset={spacing.xl}
      actionsOf={(_side, close) => {
        const closing = (run: () => void) => () => {
          close()
          run()
        }
        return [
          { ...face, label: t('devices.list.projectActions.allTasks'), Icon: List, onPress: closing(onOpenTasks) },
          { ...face, label: t('devices.list.projectActions.search'), Icon: Search, onPress: closing(onSearch) },
        ]
      }}
      testID={`home.projectSwipe.${projectKey}`}
    >
      {props.children}
    </SwipeableRow>
  )
}
