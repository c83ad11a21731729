/*
 * Shows the side menu of the home as a modal panel that slides in over a scrim. The parent owns
 * `open`; the component keeps its own `shown` so that the modal stays mounted until the way out
 * has finished. One shared value, `progress`, drives both panel and scrim, and is moved by the
 * open and close animations as well as by the finger. A drag to the left, the scrim and the
 * system's close request all just call onClose, and the effect does the closing once `open` turns
 * false.
 */
import {
  LogOut,
  type LucideIcon,
  MessagesSquare,
  Monitor,
  Puzzle,
  Search,
  Settings,
  UserRoundX,
  UsersRound,
} from 'lucide-react-native'
import { useEffect, useState } from 'react'
import { Pressable, StyleSheet, useWindowDimensions, View } from 'react-native'
import { GestureDetector, GestureHandlerRootView, usePanGesture } from 'react-native-gesture-handler'
import Animated, { cancelAnimation, useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { scheduleOnRN } from 'react-native-worklets'
import type { MobileUser } from '@/auth/mobile-user'
import { useTranslation } from '@/i18n/use-translation'
import { Modal } from '@/platform/views/modal'
import { useHasUnreadPlugins } from '@/plugins/screen/list/use-plugin-rows'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, motionDuration, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { easing, useMotionDuration } from '@/ui/motion/motion'
import { Spinner } from '@/ui/notices/spinner'
import { MobileUserAvatar } from '@/ui/pictures/user-avatar'
import { Text } from '@/ui/text/text'
import { confirmLogout } from './confirm-logout'

/**
 * Distance in points that a finger must travel before the drag takes hold or gives up.
 */
const SLOP = 16
const MAX_WIDTH = 320
/**
 * Share of the width that must be dragged away for a release to close the drawer.
 */
const CLOSE_FRACTION = 0.35
/**
 * Points per second; negative because closing moves to the left.
 */
const FLING = -600

interface DrawerProps {
  open: boolean
  user: MobileUser | null
  /**
   * Only chooses the wording of the logout question.
   */
  hasRunningTasks: boolean
  loggingOut: boolean
  /**
   * A request to close. The parent answers by setting `open` to false; until then the drawer
   * stays.
   */
  onClose(): void
  /**
   * Comes after the panel has gone and the modal is on its way out, so it suits work that must not
   * overlap with the modal.
   */
  onClosed(): void
  onOpenSearch(): void
  onOpenTeammates(): void
  onOpenAccounts(): void
  onOpenDevices(): void
  onOpenPlugins(): void
  onOpenSettings(): void
  onDeleteAccount(): void
  onLogout(): void
}

/** Slides in from the side: what concerns the account and the app rather than one task. */
export function HomeChromeDrawer(props: DrawerProps) {
  const { open, user, onClose, onClosed } = props
  const hasUnreadPlugins = useHasUnreadPlugins(open)
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Whoever works for two organisations must see for which one now.
  const account = user?.orgName || (user?.email !== user?.name && user?.email)
  const insets = useSafeAreaInsets()
  const window = useWindowDimensions()
  // At most 320 points, or 82% of a narrower window: 360 points wide gives about 295, 400 gives
  // 320. The left inset is added on top, because the panel spends it as padding.
  const width = Math.min(MAX_WIDTH, window.width * 0.82) + insets.left
  // Outlives `open`: it stays true while the panel slides out and turns false in `left`.
  const [shown, setShown] = useState(open)
  // Setting state during render makes React render again at once, so the modal mounts without
  // waiting for an effect. The check on `shown` stops this from repeating.
  if (open && !shown) setShown(true)
  // 0 is fully hidden, 1 fully open.
  const progress = useSharedValue(0)
  const enterMs = useMotionDuration(motionDuration.enter)
  const exitMs = useMotionDuration(motionDuration.exit)
  const fastMs = useMotionDuration(motionDuration.fast)

  // biome-ignore lint/correctness/useExhaustiveDependencies: only a change of state moves the drawer
  useEffect(() => {
    // Covers a drawer that starts closed, and the extra run after `left` has set `shown` to false.
    // Without it onClosed would be called on mount, and again after closing.
    if (!shown) return
    // Shared by the animated and the immediate way out, so both unmount the modal and report in
    // the same order.
    const left = () => {
      setShown(false)
      onClosed()
    }
    cancelAnimation(progress)
    // A duration of 0 means no motion, so the value is set directly. Otherwise the animation
    // starts from wherever progress stands, which lets a drawer that is reopened halfway turn
    // around without a jump.
    if (open) progress.value = enterMs ? withTiming(1, { duration: enterMs, easing: easing.out }) : 1
    else if (exitMs) {
      progress.value = withTiming(0, { duration: exitMs, easing: easing.in }, (finished) => {
        'worklet'
        // An animation that was cancelled reports finished as false; reopening during the way out
        // must not unmount the drawer. The callback runs on the UI thread, so `left`, which sets
        // React state, has to be scheduled back.
        if (finished) scheduleOnRN(left)
      })
    } else {
      progress.value = 0
      left()
    }
  }, [open, shown])

  // Progress at the moment the drag took hold, the base for all updates of that drag.
  const from = useSharedValue(1)
  // Takes hold after 16 points to the left and fails after 16 to the right or up or down. It is
  // off while the drawer closes, so a finger cannot catch a panel on its way out.
  const drag = usePanGesture({
    enabled: open,
    activeOffsetX: -SLOP,
    failOffsetX: SLOP,
    failOffsetY: [-SLOP, SLOP],
    onActivate: () => {
      'worklet'
      // Stops an opening animation that is still running; it would otherwise compete with the
      // finger for the same value.
      cancelAnimation(progress)
      from.value = progress.value
    },
    onUpdate: (event) => {
      'worklet'
      // Translation is negative to the left. With a width of 320 and a start at 1, a drag of -80
      // gives 0.75; a drag back past the start is held at 1.
      progress.value = Math.min(1, Math.max(0, from.value + event.translationX / width))
    },
    onDeactivate: (event) => {
      'worklet'
      // Closes below a progress of 0.65, which is more than 112 points at a width of 320, or on a
      // fast fling to the left at any progress. A cancelled gesture never closes and springs back
      // instead.
      const closes = !event.canceled && (progress.value < 1 - CLOSE_FRACTION || event.velocityX < FLING)
      // Progress is left where the finger let go; the effect carries on from there when the parent
      // sets `open` to false.
      if (closes) scheduleOnRN(onClose)
      else progress.value = withTiming(1, { duration: fastMs, easing: easing.move })
    },
  })
  const scrimStyle = useAnimatedStyle(() => ({ opacity: progress.value }))
  // Shifts the panel by its own width: at 320 points, progress 0 gives -320, 0.5 gives -160 and 1
  // gives 0.
  const panelStyle = useAnimatedStyle(() => ({ transform: [{ translateX: (progress.value - 1) * width }] }))
  // Must stay below all the hooks, which have to run in the same order on every render.
  if (!shown) return null
  return (
    <Modal
      accessibilityLabel={t('shared.menu')}
      transparent
      statusBarTranslucent
      navigationBarTranslucent
      animationType="none"
      onRequestClose={onClose}
    >
      <GestureHandlerRootView style={styles.fill}>
        <GestureDetector gesture={drag} touchAction="pan-y">
          <View style={styles.fill}>
            <Animated.View
              accessibilityViewIsModal
              style={[
                styles.panel,
                { width, paddingLeft: insets.left, paddingTop: insets.top, paddingBottom: insets.bottom + spacing.md },
                panelStyle,
              ]}
              testID="home.chromeDrawer"
            >
              <View style={styles.user}>
                <MobileUserAvatar name={user?.name} imageUrl={user?.avatar} />
                <View style={styles.names}>
                  <Text numberOfLines={1} style={styles.name}>
                    {user?.name}
                  </Text>
                  {account ? (
                    <Text numberOfLines={1} style={styles.email}>
                      {account}
                    </Text>
                  ) : null}
                </View>
              </View>
              <Entry
                icon={Search}
                label={t('devices.list.search.placeholder')}
                onPress={props.onOpenSearch}
                id="search"
              />
              <Entry
                icon={MessagesSquare}
                label={t('devices.list.menu.teammates')}
                onPress={props.onOpenTeammates}
                id="teammates"
              />
              <Entry
                icon={UsersRound}
                label={t('devices.list.accounts.title')}
                onPress={props.onOpenAccounts}
                id="accounts"
              />
              <Entry icon={Monitor} label={t('devices.management.title')} onPress={props.onOpenDevices} id="devices" />
              <Entry
                icon={Puzzle}
                label={t('plugins.title')}
                unread={hasUnreadPlugins}
                onPress={props.onOpenPlugins}
                id="plugins"
              />
              <Entry icon={Settings} label={t('settings.title')} onPress={props.onOpenSettings} id="settings" />
              <View style={styles.gap} />
              <Entry
                icon={UserRoundX}
                label={t('home.menu.deleteAccount')}
                onPress={props.onDeleteAccount}
                id="delete-account"
              />
              <Entry
                destructive
                icon={LogOut}
                label={t('settings.account.logout')}
                busy={props.loggingOut}
                onPress={() => confirmLogout(t, props.hasRunningTasks, props.onLogout)}
                id="sign-out"
              />
            </Animated.View>
            {/* After the panel: a keyboard or screen reader begins with its entries. */}
            <Animated.View style={[StyleSheet.absoluteFill, styles.scrim, scrimStyle]}>
              <Pressable
                accessibilityRole="button"
                accessibilityLabel={t('shared.closePanel')}
                onPress={onClose}
                style={styles.fill}
              />
            </Animated.View>
          </View>
        </GestureDetector>
      </GestureHandlerRootView>
    </Modal>
  )
}

interface EntryProps {
  id: string
  icon: LucideIcon
  label: string
  onPress(): void
  destructive?: boolean
  /**
   * Disables the entry and adds a spinner, so a logout under way cannot be started twice from
   * here.
   */
  busy?: boolean
  /** There is something to see behind it. */
  unread?: boolean
}

/**
 * One row of the menu. Its id becomes the test id, as in menu.plugins, and an unread mark adds
 * menu.plugins.unread. The dot has a label of its own because colour alone would tell a screen
 * reader nothing.
 */
function Entry({ id, icon: Icon, label, onPress, destructive = false, busy = false, unread = false }: EntryProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityState={{ busy: busy || undefined }}
      disabled={busy}
      onPress={onPress}
      testID={`menu.${id}`}
      style={styles.entry}
    >
      <Icon
        size={iconSize.lg}
        strokeWidth={iconStroke.regular}
        color={destructive ? colors.destructive : colors.textSecondary}
      />
      <Text numberOfLines={1} style={[styles.label, destructive && { color: colors.destructive }]}>
        {label}
      </Text>
      {unread ? (
        <View accessible accessibilityLabel={t('plugins.unread')} style={styles.dot} testID={`menu.${id}.unread`} />
      ) : null}
      {busy ? <Spinner /> : null}
    </Touchable>
  )
}

/**
 * The scrim follows the panel in the tree and would be painted over it, so the panel's zIndex
 * lifts it back on top. The growing `gap` pushes account deletion and logout to the bottom.
 */
const createStyles = (colors: Palette) =>
  ({
    fill: { flex: 1 },
    scrim: { backgroundColor: colors.overlay },
    panel: { position: 'absolute', top: 0, bottom: 0, left: 0, zIndex: 1, backgroundColor: colors.surfaceElevated },
    user: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, padding: spacing.lg, paddingTop: spacing.xl },
    names: { flex: 1, minWidth: 0 },
    name: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    email: { ...textStyles.footnote, color: colors.textSecondary },
    gap: { flex: 1 },
    dot: { width: 8, height: 8, borderRadius: 4, backgroundColor: colors.statusDone },
    entry: {
      minHeight: 48,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.lg,
      paddingHorizontal: spacing.lg,
    },
    label: { ...textStyles.body, flex: 1, color: colors.textPrimary },
  }) as const
