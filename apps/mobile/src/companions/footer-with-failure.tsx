import type { ReactNode } from 'react'
import { View } from 'react-native'
import { spacing } from '@/theme/tokens'
import { ContextSheetError } from '@/ui/context-sheet/context-sheet-rows'

interface FooterProps {
  failure?: string
  children: ReactNode
  testID?: string
}

/** Says beside the button why it did not do what it was pressed for, wherever the form above has been scrolled to. */
export function FooterWithFailure({ failure, children, testID }: FooterProps) {
  return (
    <View style={{ gap: spacing.md }}>
      {failure ? <ContextSheetError text={failure} testID={testID} /> : null}
      {children}
    </View>
  )
}
