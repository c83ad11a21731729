/*
 * Mounts the sheets that lie over a conversation and decides which one is visible. The glance and
 * the profile follow the screen's shared sheet store, which holds one value, so they cannot both
 * be open. The move sheet follows a local state that the glance switches on. MountOnFirstOpen
 * wraps each of them, and visibility is passed on separately.
 */
import { useRef, useState } from 'react'
import { useStore } from '@/lib/use-store'
import type { RemoteResource } from '@/resources/remote-resource'
import { useSessionScreen } from '@/sessions/session-screen/session-screen-context'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import { CompanionMoveSheet } from '../cloud/move/companion-move-sheet'
import { cloudActorAt } from '../cloud/roster/cloud-rows'
import { useCloudCompanionHome } from '../cloud/roster/use-cloud-companion-home'
import { CompanionGlanceSheet } from '../glance/companion-glance-sheet'
import { CompanionProfileSheet } from '../profile/companion-profile-sheet'
import type { Companion } from './use-companion'
import { useTeammateNavigation } from './use-teammate-navigation'

/** What lies over the talk: what the companion does, how it is set up, and where it lives. */
export function CompanionSheets({ companion }: { companion: Companion }) {
  const { place, sheet } = useSessionScreen()
  const { deviceId, deviceName, sessionId } = place
  const { botId, name, avatar, online, resource } = companion
  const push = useGuardedPush()
  const { openTeammate, returnHome } = useTeammateNavigation()
  // The glance hears of a cloud home only if this is supported and an actor for this very
  // companion on this device is found.
  const { supported, actors } = useCloudCompanionHome(false)
  const open = useStore(sheet)
  const isGlancing = open?.kind === 'glance'
  // Kept apart from the store, so asking to move does not by itself change what the store says is
  // open, and closing the move sheet does not touch it either.
  const [isMoving, setMoving] = useState(false)
  // Null is the store's value for nothing open; the profile closes itself in the same way.
  const close = () => sheet.set(null)
  return (
    <>
      <MountOnFirstOpen open={isGlancing}>
        {() => (
          <CompanionGlanceSheet
            visible={isGlancing}
            onClose={close}
            {...{ name, avatar, botId, deviceId, deviceName, sessionId, online }}
            cloudHome={supported && cloudActorAt(actors, deviceId, botId) !== null}
            onOpenTask={(task, host) =>
              push({ pathname: '/sessions/[sessionId]', params: { sessionId: task, deviceId: host } })
            }
            onOpenZephyn={(row) => void openTeammate(row, { replace: true, leaving: { botId, deviceId } })}
            onSwitchHome={() => setMoving(true)}
          />
        )}
      </MountOnFirstOpen>
      <MountOnFirstOpen open={isMoving}>
        {() => (
          <CompanionMoveSheet
            visible={isMoving}
            onClose={() => setMoving(false)}
            {...{ botId, name, homeDeviceId: deviceId, homeName: deviceName }}
          />
        )}
      </MountOnFirstOpen>
      {resource ? <Profile resource={resource} onDeleted={returnHome} /> : null}
    </>
  )
}

/**
 * A component of its own, so that its store subscription and its remembered page exist only while
 * there is a resource to show.
 */
function Profile({ resource, onDeleted }: { resource: RemoteResource; onDeleted(): void }) {
  const { place, sheet } = useSessionScreen()
  const { deviceId, deviceName } = place
  const open = useStore(sheet)
  const isOpen = open?.kind === 'profile'
  // While it closes it stays at its page.
  const page = useRef<string>(undefined)
  // Written only while open: after a visit to "memory" the store turns null, but the ref still
  // says "memory" and startPage does not jump. Opening by the gear passes no page, which
  // overwrites the ref with undefined and so forgets the earlier one.
  if (isOpen) page.current = open.page
  return (
    <MountOnFirstOpen open={isOpen}>
      {() => (
        <CompanionProfileSheet
          visible={isOpen}
          {...{ deviceId, deviceName, resource }}
          collectionId={resource.ref.collectionId}
          startPage={page.current}
          onClose={() => sheet.set(null)}
          onDeleted={onDeleted}
        />
      )}
    </MountOnFirstOpen>
  )
}
