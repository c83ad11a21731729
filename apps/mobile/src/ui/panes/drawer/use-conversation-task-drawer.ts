import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { useStore } from '@/lib/use-store'
import { subscribeBackButton } from '@/platform/device/back-button'
import { playHaptic } from '../../play-haptic'
import { ConversationDrawer } from './conversation-drawer'
import { useSessionListDrawerMotion } from './drawer-motion'
import type { DrawerPull } from './drawer-pull'

interface DrawerOptions {
  /** A floating drawer may be used on this screen. */
  enabled: boolean
  /** The list stands beside the conversation already. */
  persistent: boolean
  width: number
}

export function useConversationTaskDrawer({ enabled, persistent, width }: DrawerOptions) {
  const [drawer] = useState(() => new ConversationDrawer())
  const motion = useSessionListDrawerMotion()
  const { open, mounted, pulling } = useStore(drawer.state)
  // A drawer that is no longer allowed still closes at the width that it had.
  const rememberedWidth = useRef(width)
  if (enabled) rememberedWidth.current = width

  useLayoutEffect(() => {
    drawer.allowed = { enabled, persistent }
    if (!enabled || persistent) drawer.close()
  }, [drawer, enabled, persistent])
  useEffect(() => {
    if (open) drawer.noteShown()
  }, [drawer, open])
  useEffect(() => {
    // Back must not leave the screen under a drawer that is on its way out.
    if (mounted && !open) return subscribeBackButton(() => true)
  }, [mounted, open])

  const floating = enabled && !persistent
  const pull = useMemo<DrawerPull>(
    () => ({
      motion,
      enabled: floating && (!mounted || pulling),
      width,
      covered: mounted,
      onOpen: () => void drawer.open(true),
      onCancel: drawer.cancelPull,
      onSettle: (opened) => {
        if (drawer.settlePull(opened)) playHaptic('commit')
      },
    }),
    [drawer, motion, floating, mounted, pulling, width],
  )
  const actions = useMemo(
    () => ({
      openSessionListDrawer: () => {
        if (drawer.open()) playHaptic('commit')
      },
      closeSessionListDrawer: drawer.close,
      queueDrawerNavigation: drawer.queueNavigation,
      handleSessionListDrawerClosed: drawer.handleClosed,
    }),
    [drawer],
  )
  return {
    ...actions,
    sessionListDrawerOpen: open,
    sessionListDrawerOverlayMounted: mounted,
    sessionListDrawerFloating: floating,
    sessionListDrawerWidth: rememberedWidth.current,
    sessionListDrawerMotion: motion,
    sessionListDrawerPullGesture: pull,
  }
}
