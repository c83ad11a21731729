/*
 * Runs changes to plugins as stored operations that a phone starts, polls and answers. An
 * operation is "running" until its time has come; then it either stops at "confirmation" with a
 * question or is carried out and ends as "succeeded" or "failed". An accepted answer sends it
 * through "running" once more, a refusal ends it as "cancelled". The state lives in the store, and
 * both a timer and each lookup by id push due work on, so an operation can continue after its
 * timer was lost in a restart.
 */
import {
  isFinalPluginPhase,
  type PluginConsentFacts,
  type PluginManagementConsent,
  type PluginManagementReceipt,
  pluginApprovalToken,
} from 'tamber-shared/plugin-records/management'
import { asRecord } from 'tamber-shared/read-record'
import { fields, oneOf, text } from '../../channels/arguments.ts'
import type { Desktop } from '../../desktop.ts'
import { outdated, unknownId } from '../../refusal.ts'
import { permissionsOf } from './permissions.ts'
import type { Shop } from './shop.ts'

const KINDS = ['install', 'uninstall', 'approve-ui', 'defer-ui'] as const
/**
 * With pluginId alone an install is a new one; with an instanceKey too it is an update of that
 * plugin.
 */
interface Operation {
  operationId: string
  kind: (typeof KINDS)[number]
  phase: PluginManagementReceipt['phase']
  /** When the present step is done; the work goes on over restarts. */
  dueAt: number
  errorCode?: string
  pluginId?: string
  instanceKey?: string
  consent?: PluginManagementConsent
  /** The user has agreed. */
  isAllowed?: boolean
}
const OPERATIONS = 'plugin operations'
const KEPT = 50
const STEP_MS = 2_000

/** Installs, updates and removes plugins as a computer does: in steps that take their time, with a question between. */
export function createPluginOperations(desktop: Desktop, shop: Shop) {
  const { store, options, plugins } = desktop
  const { clock } = options
  // The option goes before the environment variable, and without both the pace is 1. A pace of 0.5
  // makes a step last 1000 ms.
  const stepMs = STEP_MS * (options.agentPace ?? Number(process.env.SANDBOX_AGENT_PACE ?? 1))
  const all = () => store.value<Operation[]>(OPERATIONS, [])
  // Takes out the old entry of the same operation and appends the new one, so the latest saved
  // stands last. Up to 50 others stay beside it, and the oldest drop out first.
  const save = (operation: Operation) =>
    store.setValue(OPERATIONS, [
      ...all()
        .filter(({ operationId }) => operationId !== operation.operationId)
        .slice(-KEPT),
      operation,
    ])
  const hasPages = (folder: string) => options.plugins?.paths(folder).some((path) => path.startsWith('pages/')) === true

  /** What the user is asked; null where nothing new is wanted. */
  function questionOf({ kind, pluginId, instanceKey }: Operation): PluginManagementConsent | null {
    const question = {
      requestId: globalThis.crypto.randomUUID(),
      initiator: 'user',
      origin: 'market',
      trust: 'reviewed',
    } as const
    // The other kinds get no question and are carried out at the end of their first step.
    if (kind === 'install' && pluginId) {
      const release = shop.find(pluginId)
      const manifest = shop.manifestOf(release)
      const wanted = permissionsOf(manifest, hasPages(release.folder))
      const about = { wispId: manifest.id, name: manifest.name, version: manifest.version }
      if (!instanceKey) return { ...question, facts: { ...about, kind: 'install', permissions: wanted } }
      const before = plugins.manifestOf(instanceKey)
      const had = permissionsOf(before, hasPages(release.folder))
      // Permissions are compared by key alone. If the plugin had a and b and the release wants b
      // and c, then c is added, a is removed and one is unchanged.
      const lacks = (list: typeof had, { key }: (typeof had)[number]) => !list.some((one) => one.key === key)
      const facts: PluginConsentFacts = {
        ...{ ...about, kind: 'update', previousVersion: String(before.version), builtinOauthClientChanged: false },
        added: wanted.filter((one) => lacks(had, one)),
        removed: had.filter((one) => lacks(wanted, one)),
        unchangedCount: wanted.filter((one) => !lacks(had, one)).length,
      }
      return { ...question, facts }
    }
    return null
  }

  function carryOut({ kind, pluginId, instanceKey = '' }: Operation): void {
    const installed = plugins.installed()
    if (kind === 'uninstall') plugins.save(installed.filter((one) => one.instanceKey !== instanceKey))
    else if (kind === 'approve-ui') plugins.change(instanceKey, { uiCapabilityApproved: true })
    else if (kind === 'defer-ui') plugins.change(instanceKey, { uiPromptSuppressed: true })
    else {
      const { folder, changes } = shop.find(pluginId ?? '')
      const approval = { state: 'approved', revision: globalThis.crypto.randomUUID() } as const
      const added = { instanceKey: folder, folder, enabled: true, approval, addedAt: clock.now() }
      // An update keeps the entry and its folder; it gets a new approval revision and the changes
      // that the shop states. A new install of a folder that is already there leaves the list as
      // it is, and still counts as succeeded.
      if (instanceKey) plugins.change(instanceKey, { approval, changes })
      else if (!installed.some((one) => one.instanceKey === folder)) plugins.save([...installed, added])
    }
  }

  /** One step further, as soon as its time has come; also when the computer was off meanwhile. */
  function advance(operation: Operation): Operation {
    // Operations that wait for an answer or have ended come back untouched, so calling this often
    // does no harm.
    if (operation.phase !== 'running' || clock.now() < operation.dueAt) return operation
    let next: Operation
    try {
      // Once the user has agreed no question is built, which is what lets the second pass reach
      // carryOut.
      const consent = operation.isAllowed ? null : questionOf(operation)
      if (!consent) carryOut(operation)
      next = consent ? { ...operation, phase: 'confirmation', consent } : { ...operation, phase: 'succeeded' }
    } catch {
      // Whatever is thrown while asking or carrying out ends here, under this one error code.
      next = { ...operation, phase: 'failed', errorCode: 'PLUGIN_WITHDRAWN' }
    }
    save(next)
    return next
  }
  function begin(operation: Operation): PluginManagementReceipt {
    save(operation)
    // The 10 ms extra let the timer fire after dueAt: a step due at 2000 is looked at from 2010
    // on. It goes through all operations, so others that are due move on as well.
    clock.setTimeout(() => all().forEach(advance), stepMs + 10)
    return receiptOf(operation)
  }
  const receiptOf = ({ operationId, phase, errorCode, consent }: Operation): PluginManagementReceipt => ({
    ...{ operationId, phase },
    ...(errorCode && { errorCode }),
    ...(phase === 'confirmation' && { consent }),
  })
  const find = (operationId: unknown) => {
    const operation = all().find((one) => one.operationId === operationId)
    if (!operation) throw unknownId('operation')
    // Polling alone can therefore move an operation on.
    return advance(operation)
  }

  return {
    /** The same operation asked for twice is one. */
    begin(input: Record<string, unknown>): PluginManagementReceipt {
      const operationId = text(input.operationId, 'operationId', 128)
      const known = all().find((one) => one.operationId === operationId)
      // The rest of the input isn't looked at for a known id, so a repeated request can't alter
      // what is under way.
      if (known) return receiptOf(advance(known))
      const kind = oneOf(input.kind, 'kind', KINDS)
      const installed = asRecord(input.installed)
      const instanceKey = installed ? plugins.find(text(installed.instanceKey, 'instanceKey')).instanceKey : undefined
      // The token stands for the approval that the phone saw. If it differs by now, the phone
      // decided on an old state and has to look again.
      if (instanceKey && pluginApprovalToken(plugins.find(instanceKey)) !== installed?.approval)
        throw outdated('The plugin has changed')
      const release = kind === 'install' ? fields(input.release, 'release') : null
      const pluginId = release ? text(release.pluginId, 'pluginId') : undefined
      // Compared for the same reason: the user chose a particular release, which the shop may have
      // replaced since.
      if (release && shop.releaseIdOf(shop.find(pluginId ?? '')) !== release.releaseId)
        throw outdated('The shop offers another version now')
      const about = { ...(pluginId && { pluginId }), ...(instanceKey && { instanceKey }) }
      // This is the function above, not the method around it, which object shorthand doesn't bring
      // into scope.
      return begin({ operationId, kind, phase: 'running', dueAt: clock.now() + stepMs, ...about })
    },
    answer(input: Record<string, unknown>): PluginManagementReceipt {
      const operation = find(input.operationId)
      // A second answer to a settled question gets the present receipt and changes nothing.
      if (isFinalPluginPhase(operation.phase) || operation.isAllowed) return receiptOf(operation)
      // Each question has a random id, so an answer counts only for the one that is open.
      if (operation.consent?.requestId !== input.requestId) throw outdated('Something else is asked now')
      // Only a true `accepted` agrees; any other value cancels. Agreeing at 5000 with the usual
      // step makes the work due at 7000.
      if (input.accepted === true)
        return begin({ ...operation, phase: 'running', isAllowed: true, dueAt: clock.now() + stepMs })
      const cancelled: Operation = { ...operation, phase: 'cancelled' }
      save(cancelled)
      return receiptOf(cancelled)
    },
    operation: (input: Record<string, unknown>): PluginManagementReceipt => receiptOf(find(input.operationId)),
  }
}
