/*
 * Sorts actions into at most four wrapping rows and draws each as a MainWindowActionButton, with
 * the same density and growth throughout. A row without actions is left out, so it adds no gap.
 */
import { StyleSheet, View } from 'react-native'
import { spacing } from '@/theme/tokens'
import { type Density, type MainWindowAction, MainWindowActionButton } from './action-button'

interface ActionGroupProps {
  primaryActions?: MainWindowAction[]
  secondaryActions?: MainWindowAction[]
  dangerActions?: MainWindowAction[]
  cancelAction?: MainWindowAction
  density?: Density
  growActions?: boolean
  testID?: string
}

/** Rows of buttons, the likeliest first, the way out last. */
export function MainWindowActionGroup(props: ActionGroupProps) {
  const {
    primaryActions = [],
    secondaryActions = [],
    dangerActions = [],
    cancelAction,
    density,
    growActions = true,
  } = props
  // The order of these keys is the order of the rows on screen; the single cancel action becomes a
  // list so that the same filter and map serve it.
  const rows = { primaryActions, secondaryActions, dangerActions, cancelAction: cancelAction ? [cancelAction] : [] }
  return (
    <View style={styles.group} testID={props.testID}>
      {Object.entries(rows)
        .filter(([, row]) => row.length > 0)
        .map(([name, row]) => (
          <View key={name} style={styles.row}>
            {row.map((action) => (
              <MainWindowActionButton key={identity(action)} action={action} density={density} grow={growActions} />
            ))}
          </View>
        ))}
    </View>
  )
}

/**
 * Two actions of one row with the same identity would share a React key.
 */
const identity = (action: MainWindowAction) => action.testID ?? action.label

const styles = StyleSheet.create({
  group: { gap: spacing.sm },
  row: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm },
})
