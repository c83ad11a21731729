import { useNavigation } from 'expo-router'
import {
  createContext,
  type ReactNode,
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { StyleSheet, useWindowDimensions, View } from 'react-native'
import { Listeners } from '@/lib/listeners'
import { spacing } from '@/theme/tokens'
import type { ViewRef } from '../view-ref'

interface NoticePosition {
  top: number
  left: number
  width: number
}
interface NoticeEntry extends NoticePosition {
  children: ReactNode
}
interface NoticeLayer {
  publish(id: string, entry: NoticeEntry | null): void
  host: RefObject<ViewRef | null>
}

const ConnectionNotices = createContext<NoticeLayer | null>(null)
/** Something lies over the screen, such as the list of tasks: its notices would lie over that too. */
export const ConnectionNoticesCovered = createContext(false)

/** Draws the notices of the focused screen above the whole app. */
export function ConnectionNoticeProvider({ children }: { children: ReactNode }) {
  const host = useRef<ViewRef>(null)
  const [entries, setEntries] = useState<ReadonlyMap<string, NoticeEntry>>(new Map())
  const publish = useCallback((id: string, entry: NoticeEntry | null) => {
    setEntries((current) => {
      if (!entry && !current.has(id)) return current
      const next = new Map(current)
      if (entry) next.set(id, entry)
      else next.delete(id)
      return next
    })
  }, [])
  const layer = useMemo(() => ({ publish, host }), [publish])
  return (
    <ConnectionNotices.Provider value={layer}>
      <View ref={host} collapsable={false} style={styles.host}>
        {children}
        <View style={[StyleSheet.absoluteFill, styles.layer]} pointerEvents="box-none">
          {[...entries].map(([id, { children: content, ...place }]) => (
            <View key={id} style={[styles.notice, place]} pointerEvents="box-none">
              {content}
            </View>
          ))}
        </View>
      </View>
    </ConnectionNotices.Provider>
  )
}

const moves = new Listeners()
/** For what comes or goes above a notice's place: a browser tells nobody that something has only moved. */
export const connectionNoticesMoved = (): void => void requestAnimationFrame(() => moves.emit())

/** Marks where a notice belongs; the notice itself is drawn above the app while this screen is in front. */
export function ConnectionNoticeOverlay({ children }: { children: ReactNode }) {
  const layer = useContext(ConnectionNotices)
  const navigation = useNavigation()
  const window = useWindowDimensions()
  const covered = useContext(ConnectionNoticesCovered)
  const id = useId()
  const anchor = useRef<ViewRef>(null)
  const [focused, setFocused] = useState(false)
  const [position, setPosition] = useState<NoticePosition | null>(null)

  useEffect(() => {
    const leaves = [
      navigation.addListener('focus', () => setFocused(true)),
      navigation.addListener('blur', () => setFocused(false)),
    ]
    if (navigation.isFocused()) setFocused(true)
    return () => {
      for (const leave of leaves) leave()
    }
  }, [navigation])

  const measure = useCallback(() => {
    const host = layer?.host.current
    if (!host) return
    anchor.current?.measureLayout(host, (x, y, width) => {
      const next = { top: y + spacing.sm, left: x + spacing.md, width: Math.max(0, width - 2 * spacing.md) }
      setPosition((current) =>
        current && current.top === next.top && current.left === next.left && current.width === next.width
          ? current
          : next,
      )
    })
  }, [layer])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new window size or focus moves the anchor without a layout event
  useLayoutEffect(measure, [measure, window.width, window.height, focused])

  useEffect(() => moves.add(measure), [measure])

  useEffect(() => {
    if (!layer || !focused || covered || !position) return
    layer.publish(id, { ...position, children })
    return () => layer.publish(id, null)
  }, [layer, id, focused, covered, position, children])

  return <View ref={anchor} collapsable={false} pointerEvents="none" style={styles.anchor} onLayout={measure} />
}

const styles = StyleSheet.create({
  host: { flex: 1 },
  layer: { zIndex: 20 },
  notice: { position: 'absolute' },
  anchor: { height: 0 },
})
