import { useRef } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { androidInstaller } from '../installer/android-installer'
import { AndroidUpdateCard } from './android-update-card'

const installer = { get: androidInstaller.getSnapshot, subscribe: androidInstaller.subscribe }

/** Over any screen, as soon as the installer has something to say. While it goes, it keeps its last words. */
export function AndroidUpdateSheet() {
  const { t } = useTranslation()
  const state = useStore(installer)
  const isVisible = state.phase !== 'idle' && !state.silent
  const last = useRef(isVisible ? state : null)
  if (isVisible) last.current = state
  return (
    <ContextSheet
      visible={isVisible}
      title={t('update.newVersionTitle')}
      onClose={androidInstaller.close}
      testID="update.android"
    >
      {last.current ? <AndroidUpdateCard state={last.current} /> : null}
    </ContextSheet>
  )
}
