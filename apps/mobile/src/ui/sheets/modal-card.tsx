/*
 * Lays a dimming scrim over the window and centres a card on it, inside a scrolling area that
 * keeps to the usable region. Visibility stays with the caller: the system's way back and a tap
 * beside the card are only reported, and the card goes once `visible` turns false.
 */
import type { ReactNode } from 'react'
import { Pressable, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native'
import { Modal } from '@/platform/views/modal'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { radius } from '@/theme/tokens'
import { ModalContentArea } from './modal-content-area'

interface ModalCardProps {
  visible: boolean
  /** By the system's way back. */
  onRequestClose: () => void
  onShow?: () => void
  /** By a tap beside the card; without it that does nothing. */
  onPressBeside?: () => void
  children: ReactNode
  style?: StyleProp<ViewStyle>
  testID: string
  backdropTestID: string
}

/** A card that stands alone above everything until it is dealt with. */
export function ModalCard({ visible, onRequestClose, onShow, onPressBeside, children, style, ...ids }: ModalCardProps) {
  const styles = useThemedStyles(createStyles)
  // The pressable fills the scrolled content and comes before the card, so the card lies on top
  // and keeps its own touches. It is hidden from screen readers, which are held inside the card.
  return (
    <Modal
      transparent
      visible={visible}
      animationType="fade"
      supportedOrientations={['portrait', 'portrait-upside-down', 'landscape-left', 'landscape-right']}
      onRequestClose={onRequestClose}
      onShow={onShow}
    >
      <View style={styles.scrim} />
      <ModalContentArea>
        <Pressable aria-hidden onPress={onPressBeside} style={StyleSheet.absoluteFill} testID={ids.backdropTestID} />
        <View accessibilityViewIsModal style={[styles.card, style]} testID={ids.testID}>
          {children}
        </View>
      </ModalContentArea>
    </Modal>
  )
}

const createStyles = (colors: Palette) =>
  ({
    scrim: { ...StyleSheet.absoluteFill, backgroundColor: colors.overlay },
    card: {
      width: '100%',
      maxWidth: 440,
      padding: 20,
      borderRadius: radius.container,
      backgroundColor: colors.surfaceElevated,
    },
  }) as const
