import { i18n } from '@/i18n/i18n'
import { showAlert } from '@/platform/device/alerts'
import { appState } from '@/platform/device/app-state'

let noticed = false

/** Tells the user once in a run of the app, when they look at it, that copies of conversations can't be kept. */
export function notifyCacheWriteFailure(): void {
  if (noticed) return
  noticed = true
  const show = () =>
    showAlert({
      title: i18n.t('devices.list.alert.cacheSaveFailed'),
      message: i18n.t('devices.list.alert.cacheSaveFailedDetail'),
    })
  if (appState.get() === 'active') {
    show()
    return
  }
  const stop = appState.subscribe(() => {
    if (appState.get() !== 'active') return
    stop()
    show()
  })
}

export async function guardCacheWrite<Result>(write: () => Promise<Result>): Promise<Result> {
  try {
    return await write()
  } catch (error) {
    notifyCacheWriteFailure()
    throw error
  }
}
