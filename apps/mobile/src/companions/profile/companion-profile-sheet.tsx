/*
 * Shows a companion's profile in a sheet and joins its pages, the memory page, the save button and
 * the model picker. The outer component decides when everything starts afresh, through the key it
 * gives the inner one. The inner one takes profile, memory and requests from useCompanionPages,
 * follows their stores and draws by page and phase. Leaving goes through profile.leave, and the
 * follow-up to a closing, such as opening a task, waits for onClosed.
 */
import { useRef, useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useIsDeviceWithinReach } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import type { RemoteResource } from '@/resources/remote-resource'
import { resolveRemoteText } from '@/resources/remote-text'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { CompanionModelPicker } from '../models/companion-model-picker'
import { CompanionMemoryPage } from './memory/companion-memory-page'
import { PageContents } from './page-contents'
import { PageNotices } from './page-notices'
import { panelOf } from './profile-data'
import { formPanelOf, type ProfileState } from './profile-state'
import { SaveButton } from './save-button'
import { useCompanionPages } from './use-companion-pages'

interface SheetProps {
  visible: boolean
  deviceId: string
  deviceName: string
  collectionId: string
  /** The companion, as its computer lists it. */
  resource: RemoteResource
  /** Where it opens, such as "memory"; at its first page otherwise. */
  startPage?: string
  onClose(): void
  /** It has gone from the screen. */
  onClosed?(): void
  onDeleted?(): void
}

/** Everything about a companion that can be looked at and changed, as its computer describes it. */
export function CompanionProfileSheet(props: SheetProps) {
  const { deviceId, collectionId, resource, onClosed } = props
  const { accountGeneration } = useAuth()
  // Each opening begins anew.
  const [closings, setClosings] = useState(0)
  // A change in any of these parts gives Sheet a new key and discards the state it held, so
  // nothing carries over to another account, device or companion. As JSON the parts stay distinct:
  // a with bc can't equal ab with c.
  const binding = [accountGeneration, deviceId, collectionId, resource.ref.kind, resource.ref.id]
  return (
    <Sheet
      key={JSON.stringify([...binding, closings])}
      {...props}
      onClosed={() => {
        // Counted once the sheet has gone; a new key as soon as closing starts would unmount it
        // while it is still on the screen.
        setClosings((count) => count + 1)
        onClosed?.()
      }}
    />
  )
}

/**
 * From the second part of an editor's id to the phone's name for that page.
 */
const EDITOR_NAMES: Readonly<Record<string, string>> = {
  avatar: 'avatar',
  connections: 'connections',
  skills: 'personalSkills',
}
/** Where other places lead, as they call it. Anything else opens the first page. */
const START_PAGES = new Map([
  ['capabilities', 'skills'],
  ['skills', 'skills'],
  ['memory', 'memory'],
  ['settings', 'settings'],
])

function Sheet({ visible, resource, startPage = '', onClose, onClosed, onDeleted, ...where }: SheetProps) {
  const { t, language } = useTranslation()
  const { deviceId, deviceName } = where
  const online = useIsDeviceWithinReach(deviceId)
  const push = useGuardedPush()
  // A ref and not state, because leave reads it again within the same call, where state would
  // still have the value of its own render.
  const hasLeft = useRef(false)
  const place = { ...where, companion: resource.ref }
  const { profile, memory, requests } = useCompanionPages({
    ...{ place, visible, startPage: START_PAGES.get(startPage) },
    close() {
      hasLeft.current = true
      onClose()
    },
    // Deletion comes first, so a closing that reports both a deleted companion and a task doesn't
    // open the task.
    onClosed({ isDeleted, taskId }) {
      onClosed?.()
      if (isDeleted) onDeleted?.()
      else if (taskId) push({ pathname: '/sessions/[sessionId]', params: { sessionId: taskId, deviceId } })
    },
  })
  const state = useStore(profile.state)
  const { page, home, isBusy, phase } = state
  const isMemory = page === 'memoryEntries'
  // An open entry counts only on the memory page. The store is read before that test, since a hook
  // may not be skipped.
  const isOneMemory = useStore(memory.state, ({ entry }) => entry !== null) && isMemory
  const panel = formPanelOf(state)
  const name = isOneMemory ? 'memory' : nameOf(state)
  // Tells the sheet whether it was really left: the answer is true only if close was called by the
  // time profile.leave resolves. Without the reset, a true from an earlier attempt would pass for
  // this one.
  const leave = async () => {
    hasLeft.current = false
    await profile.leave(true)
    return hasLeft.current
  }
  // The sheet shows in phase open and the picker in phase picker, so the two are never visible
  // together. The save button needs an action with fields, and the memory page counts as enabled
  // unless the panel's value is exactly false.
  return (
    <>
      <CompanionSheet
        visible={visible && phase === 'open'}
        title={titleOf(state, language) || (name && t(`devices.companionProfile.pages.${name}`))}
        onClose={leave}
        onClosed={profile.afterClosed}
        onBack={page === 'home' ? undefined : () => void profile.leave(false)}
        initialSnap="full"
        preventDismiss={isBusy}
        footer={panel?.action?.fields.length ? <SaveButton {...{ profile, panel, online }} /> : undefined}
        renderScrollContent={
          isMemory
            ? (scroll) => (
                <CompanionMemoryPage
                  {...{ memory, online }}
                  revision={home?.resource.revision ?? ''}
                  isEnabled={panelOf(home, 'memory')?.values.enabled !== false}
                  scroll={scroll}
                />
              )
            : undefined
        }
        testID="companion.profile"
      >
        <PageNotices {...{ profile, deviceName, online }} />
        <PageContents {...{ profile, place, requests, resource, online, visible }} />
      </CompanionSheet>
      <MountOnFirstOpen open={phase === 'picker'}>
        {() => (
          <CompanionModelPicker
            visible={visible && phase === 'picker'}
            deviceId={deviceId}
            route={phase === 'picker' ? profile.pickedRoute() : undefined}
            onClose={profile.closePicker}
            onSelect={profile.chooseModel}
          />
        )}
      </MountOnFirstOpen>
    </>
  )
}

/** As its computer calls the page; empty where that has no name for it. */
function titleOf(state: ProfileState, language: string): string {
  // The form's own title wins. On the editor page the title in the loaded data comes next, then
  // the one the editor itself has, which serves while there is no data. An empty result lets the
  // caller turn to nameOf.
  const { page, editor } = state
  const own = resolveRemoteText(formPanelOf(state)?.title, language)
  const title = editor?.data?.resource.display.title ?? editor?.title
  return own || (page === 'editor' ? resolveRemoteText(title, language) : '')
}

/** The phone's own name for a page; empty for the first, and for one that only its computer knows. */
function nameOf({ page, editor }: ProfileState): string {
  if (page !== 'editor') return page === 'home' ? '' : page
  // An id such as x/skills gives the part skills and the name personalSkills; x/skills/y goes
  // deeper and gives no name, as does an id without a slash.
  const [, part = '', ...deeper] = editor?.id.split('/') ?? []
  // Object.hasOwn keeps inherited keys such as constructor from passing for an entry.
  return deeper.length === 0 && Object.hasOwn(EDITOR_NAMES, part) ? (EDITOR_NAMES[part] ?? '') : ''
}
