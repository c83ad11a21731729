import { useNavigation } from 'expo-router'
import { HeaderHeightContext } from 'expo-router/react-navigation'
import { useCallback, useContext, useEffect, useRef, useState } from 'react'
import { LruCache } from '@/lib/lru-cache'
import { useFocusEffect } from '../navigation/use-focus-effect'

/** Less than this is no header but one on its way in or out. */
const MIN_HEADER = 32
const settledHeights = new LruCache<string, number>({ maxEntries: 8 })

interface TransitionSource {
  addListener(type: 'transitionEnd', listener: (event: { data: { closing: boolean } }) => void): () => void
}

/** The header's height; while the screen moves, the one that it had last in such a window. */
export function useSessionHeaderHeight(geometryKey: string): number {
  const height = useContext(HeaderHeightContext) ?? 0
  const navigation = useNavigation() as unknown as TransitionSource
  const [settled, setSettled] = useState(false)
  useFocusEffect(
    useCallback(() => {
      const stop = navigation.addListener('transitionEnd', ({ data }) => {
        if (!data.closing) setSettled(true)
      })
      return () => {
        stop()
        setSettled(false)
      }
    }, [navigation]),
  )
  useEffect(() => {
    if (settled && Number.isFinite(height) && height > 0) settledHeights.set(geometryKey, height)
  }, [settled, geometryKey, height])
  return settled ? height : (settledHeights.peek(geometryKey) ?? height)
}

export function useOptionalHeaderHeight(): number {
  const height = useContext(HeaderHeightContext) ?? 0
  const plausible = useRef(0)
  if (height >= MIN_HEADER) plausible.current = height
  return height > 0 && height < MIN_HEADER ? plausible.current || height : height
}
