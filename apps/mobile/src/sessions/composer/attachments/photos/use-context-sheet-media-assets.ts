/*
 * Gives a view the photos of one kind and a way to ask for access. It starts from the cached list
 * if there is one, loads anew while enabled, and lets only the latest load set the state.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import {
  type ContextSheetMediaAsset,
  type ContextSheetMediaKind,
  type ContextSheetMediaStatus,
  cachedContextSheetMedia,
  loadContextSheetMedia,
  openPhotoSettingsIfRefused,
} from './context-sheet-media'

interface MediaState {
  status: ContextSheetMediaStatus
  assets: ContextSheetMediaAsset[]
}

/** The newest photos or screenshots of the phone, where the app may look at them. */
export function useContextSheetMediaAssets(options: { enabled: boolean; kind: ContextSheetMediaKind; first?: number }) {
  const { enabled, kind, first } = options
  const [state, setState] = useState<MediaState>(() => {
    const cached = cachedContextSheetMedia(kind)
    return cached ? { status: 'ready', assets: cached } : { status: 'idle', assets: [] }
  })
  // Number of the latest load; raising it makes those still running outdated.
  const latest = useRef(0)
  const load = useCallback(async () => {
    latest.current += 1
    const own = latest.current
    const loaded = await loadContextSheetMedia(kind, first)
    // A slow answer for an earlier kind or count would otherwise overwrite the newer one.
    if (own === latest.current) setState(loaded)
  }, [kind, first])
  useEffect(() => {
    if (enabled) void load()
    // Also runs when the view goes away or is disabled, so a late result is dropped.
    return () => {
      latest.current += 1
    }
  }, [enabled, load])
  const requestPermission = async () => {
    // Once the settings have been opened nothing is loaded here, as the user has yet to decide
    // there.
    if (!(await openPhotoSettingsIfRefused())) await load()
  }
  return { ...state, requestPermission }
}
