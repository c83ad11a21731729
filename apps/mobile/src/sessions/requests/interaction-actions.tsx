import { createContext, type ReactNode, useContext, useMemo, useState } from 'react'
import { View } from 'react-native'
import { CompanionLookContext } from './companion-look'
import { useRequestStyles } from './request-styles'

/** Whether the buttons of a row stand one below the other, because a label found no room in it. */
export const StackedActionsContext = createContext<{ stacked: boolean; onWrap?: () => void }>({ stacked: false })

/** The decisions of a card. */
export function InteractionActions({ children }: { children: ReactNode }) {
  const styles = useRequestStyles()
  const { companion } = useContext(CompanionLookContext)
  const [stacked, setStacked] = useState(false)
  const stacking = useMemo(
    () => ({ stacked, ...(companion && { onWrap: () => setStacked(true) }) }),
    [stacked, companion],
  )
  return (
    <StackedActionsContext value={stacking}>
      <View
        style={[styles.actions, stacked && { flexDirection: 'column' }]}
        testID={stacked ? 'interaction.actions.stacked' : undefined}
      >
        {children}
      </View>
    </StackedActionsContext>
  )
}
