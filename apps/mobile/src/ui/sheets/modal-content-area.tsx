/*
 * Places its children in the region that modalLayout yields for the window and the keyboard, and
 * lets them scroll there. Touches outside that region pass through.
 */
import type { ReactNode } from 'react'
import { ScrollView, StyleSheet, View } from 'react-native'
import { spacing } from '@/theme/tokens'
import { useKeyboardCover } from '../keyboard/above-keyboard'
import { useAdaptiveWindow } from '../window/adaptive-window'
import { modalLayout } from './modal-layout'

/** Centres a plain dialog where the window has room for it. */
export function ModalContentArea({ children }: { children: ReactNode }) {
  const { region } = modalLayout(useAdaptiveWindow(), useKeyboardCover())
  const place = { left: region.x, top: region.y, width: region.width, height: region.height }
  return (
    <View pointerEvents="box-none" style={[styles.area, place]}>
      <ScrollView keyboardShouldPersistTaps="handled" contentContainerStyle={styles.content}>
        {children}
      </ScrollView>
    </View>
  )
}

/**
 * flexGrow stretches short content to the full height, which centring needs; longer content
 * outgrows it and scrolls.
 */
const styles = StyleSheet.create({
  area: { position: 'absolute' },
  content: { flexGrow: 1, alignItems: 'center', justifyContent: 'center', padding: spacing.lg },
})
