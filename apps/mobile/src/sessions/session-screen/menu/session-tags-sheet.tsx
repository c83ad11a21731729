/*
 * Wraps the tag editor for the session screen, opening it from the shared `sheet` store and
 * locking it while the session is busy.
 */
import { useStore } from '@/lib/use-store'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import { TaskTagsSheet } from '../../tags/task-tags-sheet'
import { useSessionScreen } from '../session-screen-context'

/** Takes the menu's place while the task's tags are edited, and gives it back. */
export function SessionTagsSheet() {
  const { busy, place, session, sheet } = useSessionScreen()
  const isOpen = useStore(sheet, (open) => open?.kind === 'tags')
  const isBusy = useStore(busy)
  // Closing takes two steps: `onClose` empties the store, which makes the sheet invisible, and
  // `onClosed` then opens the menu. The `??` leaves alone a sheet that was opened in between.
  return (
    <MountOnFirstOpen open={isOpen && session !== null}>
      {() =>
        session ? (
          <TaskTagsSheet
            session={session}
            deviceId={place.deviceId}
            disabled={isBusy}
            visible={isOpen}
            onClose={() => sheet.set(null)}
            onClosed={() => sheet.set((open) => open ?? { kind: 'menu', view: 'menu' })}
          />
        ) : null
      }
    </MountOnFirstOpen>
  )
}
